/*
 * Runs the dual viewer in a browser whose window has an imitation of the desktop shell, and checks
 * what the two say to each other. The imitation is installed before the page's own scripts run,
 * hands over two image addresses as the command line, and logs messages in `said`. The test
 * compares that log as a whole, then lets a save fail and checks that the images stay.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { alertOf } from "./applications.js";
import { openPage, pageUrl, startBrowser } from "./browser.js";
import { choose } from "./gallery.js";

const browser = await startBrowser();

/** Messages of the page to the shell around it, oldest first. */
function saidToShell(page: Page): Promise<unknown[]> {
  return page.evaluate(() => (globalThis as unknown as { said: unknown[] }).said);
}

test("a page of the desktop opens the files of the command line, and tells of a full disk", async () => {
  const context = await browser.newContext();
  // Stands in for the desktop program: it passes on the files of a command line, and its disk is
  // full.
  await context.addInitScript(
    (names: string[]) => {
      const said: unknown[] = [];
      // Makes a function that logs its argument under a fixed name: say("zoom")(1.25) adds
      // ["zoom", 1.25], and a call without argument adds undefined.
      const say = (what: string) => (value?: unknown) => void said.push([what, value]);
      const refuse = () => {
        throw new Error("ENOSPC: no space left on device");
      };
      const listeners: Record<string, (event: unknown, payload: unknown) => void> = {};
      const ipc = {
        on: (message: string, listener: (typeof listeners)[string]) =>
          (listeners[message] = listener),
        send: (message: string, text: string) => {
          said.push([message, text]);
          // The reply runs inside send, so the page must have its listener for it by then. The
          // message is logged first, hence "arguments" stands before the "ping" that follows from
          // the reply.
          if (message === "arguments") listeners["arguments-reply"]({}, names);
        },
      };
      Object.assign(globalThis, {
        said,
        QIVDESKTOP: {
          ipc,
          desktopshell: { setZoomFactor: say("zoom") },
          remote: { toggleDevTools: say("tools") },
          qivpath: "/app",
          path: {
            // With these two answers the names, which are web addresses here, stay as they are.
            isAbsolute: () => true,
            resolve: (...names: string[]) => names.at(-1),
            join: (...names: string[]) => names.join("/"),
            basename: (name: string) => name.split("/").at(-1),
          },
          os: { platform: () => "linux", homedir: () => "/home", tmpdir: () => "/tmp" },
          dialog: { save: () => Promise.resolve("/full/state.qivwebstate") },
          fs: { existsSync: () => false, statSync: refuse },
        },
      });
    },
    ["MNI_T1_1mm_stripped_ras.nii.gz", "MNI_T1_2mm_stripped_ras.nii.gz"].map((name) =>
      pageUrl(`images/${name}`),
    ),
  );

  const page = await openPage(context, "dualviewer.html");
  await page.getByRole("button", { name: "Do not show this next time" }).click();
  const sizes = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("qivweb-orthogonalviewer")].map(
        (viewer) => viewer.getimage()?.getDimensions()[0],
      ),
    );
  // The 1 mm image is 181 voxels wide and the 2 mm image 91, so this also shows that the viewers
  // take the files in the order of the command line.
  await expect.poll(sizes).toEqual([181, 91]);
  await choose(page, "Display", "Zoom 125%");
  await choose(page, "Help", "Toggle Developer Tools");
  expect(await saidToShell(page)).toEqual([
    ["zoom", 1],
    ["arguments", "Dual Viewer Tool"],
    ["ping", expect.stringMatching(/^Arguments received: .+1mm.+,.+2mm/)],
    ["zoom", 1.25],
    ["tools", undefined],
  ]);

  await choose(page, "File", "Save Application State");
  const reason =
    "Failed to save Application State Failed to save in /full/state.qivwebstate ENOSPC";
  await alertOf(page, "info").filter({ hasText: reason }).waitFor();
  expect(await sizes()).toEqual([181, 91]);
  await page.close();
});
