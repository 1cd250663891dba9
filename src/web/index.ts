/** The launcher: opens the applications, and can keep a copy of them for use without a network. */
import { html, render } from "lit-html";
import { platform } from "#platform";
import { buildSettings } from "../core/buildsettings.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import * as colormode from "../coreweb/qivweb_css.js";
import { createCarousel, type Slide } from "../coreweb/toolkit/carousel.js";
import { licencesNote } from "../coreweb/toolkit/licences.js";
import { createMenuItem, createTopMenuBarMenu } from "../coreweb/toolkit/menus.js";
import { showDialog } from "../coreweb/toolkit/modals.js";
import { qivdate } from "../wasm/qivdate.js";
import "../coreweb/qivweb.css";
import "./index.css";
import {
  listApplications,
  openApplication,
  type ApplicationLink,
} from "./launcher/applicationlinks.js";
import { acceptStates } from "./launcher/droppedstate.js";
import { inform } from "./launcher/inform.js";
import { OfflineControls } from "./launcher/offlinecontrols.js";
import { describeVersion, isPreRelease } from "./launcher/version.js";
import { getCachedVersion, getCacheState, getOfflineMode } from "./offline/storedstate.js";

/** How long each picture stays, in milliseconds. */
const slideTime = 3000;

const isDesktop = platform.environment === "desktop";
const find = <Kind extends HTMLElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;

function openPage(address: string): void {
  window.open(address, "_blank", address.startsWith("http") ? "noopener" : "");
}

type Entry = [name: string, address: string] | null;

/**
 * Adds a menu of links. Links without an address in this build are left out; null draws a line
 * between the others.
 */
function addLinks(menubar: HTMLElement, name: string, entries: Entry[]): void {
  const shown = entries.filter((entry) => !entry || entry[1]);
  const clean = shown.filter(
    (entry, i) => entry || (shown[i + 1] && shown.slice(0, i).some(Boolean)),
  );
  if (clean.length === 0) return;
  const menu = createTopMenuBarMenu(name, menubar);
  for (const entry of clean) {
    if (entry) createMenuItem(menu, entry[0], () => openPage(entry[1]));
    else createMenuItem(menu);
  }
}

// Help

function describeCopy(isOffline: boolean, hasCopy: boolean, copy: typeof qivdate) {
  if (isOffline) return "This application is running in offline mode.";
  if (!hasCopy) {
    return "This application has not been cached in your Browser's cache. Hence it can not run in offline mode. You may enable this under the Help menu ";
  }
  const version = `(Cached Version=${copy.version}, ${copy.date}, ${copy.time})`;
  return html`<strong>Note:</strong> This application has been cached in your Browser's cache to
    enable running in offline mode. <em>${version}</em>`;
}

async function aboutApplication(controls: OfflineControls): Promise<void> {
  const { version, date, time } = qivdate;
  const build = `( current build= ${version}, ${date}, ${time})`;
  const lines = [
    html`<p>This is the main page of Qivara Web ${version} ${build}.</p>`,
    licencesNote(),
  ];
  if (controls.hasWorker) {
    if (await controls.doesNewVersionExist()) return controls.offerUpdate();
    const hasCopy = (await getCacheState()) === "full";
    const copy = describeCopy(await getOfflineMode(), hasCopy, await getCachedVersion());
    lines.push(html`<p class="mb-0">${copy}</p>`);
  }
  showDialog({
    title: "About this Application",
    message: html`${lines}`,
    buttons: [{ name: "Close" }],
  });
}

/**
 * Shows the introductory video. On the desktop it opens in the browser, since pages that reach the
 * disk must not show other sites.
 */
function showHelpVideo(): void {
  const { introduction } = buildSettings;
  if (isDesktop) return openPage(introduction);
  const title = "Qivara Web Introductory Video";
  const player = html`<iframe
    class="d-block mx-auto mw-100"
    src=${introduction}
    title=${title}
    width="550"
    height="310"
    allow="autoplay; fullscreen"
  ></iframe>`;
  showDialog({ title, message: player, buttons: [{ name: "Close" }], size: "modal-lg" });
}

async function toggleColor(): Promise<void> {
  try {
    userpreferences.setItem("darkmode", await colormode.toggleColorMode(), true);
  } catch (error) {
    console.log("---- The colours stay", error);
  }
}

// The page

async function showVersion(): Promise<void> {
  const box = find("#version");
  const isEarly = isPreRelease(qivdate);
  box.textContent = describeVersion(qivdate);
  box.classList.toggle("qivprerelease", isEarly);
  const isOffline = !isDesktop && (await getOfflineMode());
  if (!isEarly && !isOffline) return;
  const early = isEarly ? "These applications are under active development. Use with care." : "";
  inform(html`${early} ${isOffline ? html`<strong>Running in offline mode.</strong>` : ""}`);
}

/** Slides that lead to other sites. They come before those of the applications. */
function createOutsideSlides(): Slide[] {
  const slides = [
    {
      address: buildSettings.videos,
      picture: "./images/videos.svg",
      name: "You Tube Channel",
      caption: "The Qivara Web YouTube Channel",
    },
    {
      address: buildSettings.manual,
      picture: "./images/manual.svg",
      name: "Qivara Web Manual",
      caption: "The Qivara Web Online Manual",
    },
  ];
  return slides
    .filter(({ address }) => address)
    .map(({ address, picture, name, caption }, i) => ({
      picture,
      name,
      caption: `${i + 1}. ${caption}`,
      open: () => openPage(address),
    }));
}

function createApplicationsMenu(menubar: HTMLElement, applications: ApplicationLink[]): void {
  const menu = createTopMenuBarMenu("Applications", menubar);
  for (const application of applications) {
    createMenuItem(menu, application.title, () => openApplication(application));
  }
  const opener = menu.parentElement!.querySelector<HTMLElement>('[data-bs-toggle="dropdown"]')!;
  // Wait until the click has ended, or it closes the menu again.
  find("#openapplications").addEventListener("click", () => setTimeout(() => opener.click(), 10));
}

function createLinkMenus(menubar: HTMLElement): void {
  addLinks(menubar, "Download", [
    ["Download Desktop Apps", "./binaries.html"],
    null,
    ["Legacy Qivara Webpage", buildSettings.earlierSoftware],
  ]);
  addLinks(menubar, "Documentation", [
    ["User Manual", buildSettings.manual],
    null,
    ["Overview Presentation", buildSettings.presentation],
    ["Qivara YouTube Channel", buildSettings.videos],
    ["Support Forum", buildSettings.support],
    null,
    ["Developer Documentation", buildSettings.developerManual],
  ]);
  addLinks(menubar, "Developer Info", [
    ["Main Repository", buildSettings.sources],
    ["Plugin Repository", buildSettings.pluginSources],
    null,
    ["Dev Example 1 - Simple Viewer", "./viewerexample.html"],
    ["Dev Example 2 - Resample Image", "./exportexample.html"],
    ["Dev Example 3 - TF.js", "./nnexample.html"],
    null,
    ["Run Module Regression Tests", "./qivwebtest.html"],
    ["Run Display Regression Tests", "./qivwebdisplaytest.html"],
    ["Run Display Regression Tests 2", "./qivwebdisplaytest2.html"],
  ]);
}

/** Creates the menu "Help". Gives the controls for offline use, which are partly in this menu. */
function createHelpMenu(menubar: HTMLElement): OfflineControls {
  const help = createTopMenuBarMenu("Help", menubar);
  const buttons = [...document.querySelectorAll<HTMLButtonElement>("#network button")];
  const controls = new OfflineControls(help, buttons);
  createMenuItem(help, "About Application", () => aboutApplication(controls));
  createMenuItem(help, "Toggle Dark/Bright Mode", toggleColor);
  createMenuItem(help);
  if (buildSettings.introduction) {
    createMenuItem(help, "Show Introductory Video", showHelpVideo);
  }
  const sample = isDesktop
    ? "images/viewer.qivwebstate"
    : new URL("./images/viewer.qivwebstate", location.href).href;
  createMenuItem(help, "Example Image Overlay", () =>
    openPage(`./overlayviewer.html?${new URLSearchParams({ load: sample })}`),
  );
  return controls;
}

function createSlides(applications: ApplicationLink[]): Slide[] {
  return applications
    .filter(({ picture }) => picture)
    .map((application, i) => ({
      picture: `./${application.picture}`,
      name: application.title,
      caption: `${i + 1}. ${application.description}`,
      open: () => openApplication(application),
    }));
}

async function start(): Promise<void> {
  colormode.setAutoColorMode();
  const menubar = find("#menubar");
  const applications = listApplications(isDesktop);
  createApplicationsMenu(menubar, applications);
  createLinkMenus(menubar);
  const controls = createHelpMenu(menubar);
  const slides = [...createOutsideSlides(), ...createSlides(applications)];
  createCarousel(find("#carousel"), slides, slideTime);
  acceptStates();
  void controls.start();
  void showVersion();

  await userpreferences.initialize().catch(() => {});
  const dark = await userpreferences.safeGetItem("darkmode");
  if (dark !== colormode.isDark()) await toggleColor();
}

render(
  html`
    <nav class="navbar navbar-expand qivlauncherbar">
      <img src="./images/qivara.png" height="50" alt="Qivara Web" />
      <ul class="navbar-nav" id="menubar"></ul>
      <div id="network" role="group" aria-label="Network">
        <button class="btn btn-sm btn-secondary" type="button" hidden>Online</button>
        <button class="btn btn-sm btn-secondary" type="button" hidden>Offline</button>
      </div>
    </nav>
    <main>
      <div id="carousel" class="qivwebcarousel"></div>
      <p id="version"></p>
      <h1>Welcome to Qivara Web.</h1>
      <ul>
        <li>
          Pick a tool from the
          <button class="btn btn-link" type="button" id="openapplications">
            Applications menu
          </button>
          or click on its picture.
        </li>
        <li>
          <strong> This software is not approved for clinical use. Use at your own risk. </strong>
        </li>
        <li>
          All applications run on your own machine; no data is ever uploaded to any server. They are
          tested most in Chromium, and were tried in Firefox and in WebKit, on which Safari is
          built.
        </li>
        ${buildSettings.funding ? html`<li>${buildSettings.funding}</li>` : ""}
      </ul>
      ${
        buildSettings.earlierSoftware
          ? html`<hr />
              <p>
                The software that came before this system has a page of its own:
                <a href=${buildSettings.earlierSoftware} target="_blank" rel="noopener"
                  >Legacy Qivara Webpage</a
                >.
              </p>`
          : ""
      }
    </main>
  `,
  document.body,
);
void start();
