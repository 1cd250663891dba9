import { html, nothing, type TemplateResult } from "lit-html";
import { platform } from "#platform";
import * as dbase from "../../core/qivweb_dbase.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as webutil from "../../coreweb/qiv_webutil.js";

/** The browser's help page on how to choose a folder for each download. */
const downloadHelp = "https://support.google.com/chrome/answer/95759";

const savingAdvice = html`
  <hr />
  <h4>Some things you should know ...</h4>
  <h5>File Save</h5>
  <p>
    Because this application is running inside a web browser, saving a file is performed by
    mimicking downloading a file. You should change the options inside your browser to allow you to
    specify the location of any file saved.
  </p>
  <p>
    <em>Chrome</em>: see the section on changing download locations at the
    <a href=${downloadHelp} target="_blank" rel="noopener">following link</a>, and check the box
    next to "Ask where to save each file before downloading."
  </p>
  <p>
    For other browsers simply search for the words "Browsername select download location" on Google.
  </p>
`;

function orientationReminder(orientation: string): TemplateResult {
  return html`
    <hr />
    <h4>Forcing Image Orientation</h4>
    <p>
      On load all images are currently
      <strong>automatically reoriented to ${orientation}</strong> based on your user preferences.
      Select Help|Set Image Orientation On Load to change this.
    </p>
  `;
}

/** Contains "offline" while the browser takes the pages from its own store. */
function readServiceMode(): Promise<unknown> {
  return platform.environment === "desktop" ? Promise.resolve("") : dbase.getItem("mode");
}

/**
 * Shows the welcome dialog, unless the user has turned it off. It appears nevertheless if images are
 * reoriented when they are loaded, or with `force`.
 */
export async function showWelcomeDialog(force: boolean): Promise<void> {
  const [orientation, showwelcome, about, mode] = await Promise.all([
    userpreferences.safeGetImageOrientationOnLoad(),
    userpreferences.safeGetItem("showwelcome"),
    webutil.aboutText(),
    readServiceMode(),
  ]);
  const isFirstTime = showwelcome !== false;
  const isreoriented = orientation !== "None";
  if (!force && !isreoriented && !isFirstTime) return;

  if (!force) await webutil.waitForOpenDialogs();
  const isOffline = String(mode).includes("offline");
  const buttons: webutil.DialogButton[] = [{ name: "Close" }];
  if (!force && !isreoriented) {
    buttons.push({
      name: "Do not show this next time",
      type: "success",
      callback: () => userpreferences.setItem("showwelcome", false, true),
    });
  }
  const { header, titlediv } = webutil.showDialog({
    title: "Welcome to Qivara Web",
    message: html`
      ${about}
      ${
        isOffline
          ? html`<hr />
              <p>This application is operating in Offline Mode.</p>
              <hr />`
          : nothing
      }
      ${isFirstTime && platform.environment !== "desktop" ? savingAdvice : nothing}
      ${isreoriented ? orientationReminder(orientation) : nothing}
    `,
    buttons,
  });
  header.querySelector(".btn-close")!.remove();
  // The title's level must be above those of the headings in the message, which are 4 and 5.
  titlediv.ariaLevel = "3";
}
