/*
 * Checks that a viewer application gives the tools named in its attributes their menu entries and
 * includes them in its stored state. The editor's page is served with a short body, and small
 * custom elements act as the tools and log the calls they receive in a global array. The test
 * reads the menus and the state, then reloads the page and drops a state file on it to see the
 * same state reach the tools again.
 */
import { expect, test } from "vitest";
import { dropFiles } from "./applications.js";
import { openPage, startBrowser } from "./browser.js";
import { choose } from "./gallery.js";

const browser = await startBrowser();

/** Replaces the elements of the editor's page. */
const elements = `
<qivweb-topmenubar id="menubar"></qivweb-topmenubar>
<qivweb-viewerlayoutelement id="layout"></qivweb-viewerlayoutelement>
<qivweb-colormapcontrollerelement id="colors"></qivweb-colormapcontrollerelement>
<qivweb-orthogonalviewer id="viewer" qiv-layoutwidgetid="#layout"
  qiv-colormapeditorid="#colors"></qivweb-orthogonalviewer>
<test-painttool id="painter"></test-painttool>
<test-tool id="landmarks"></test-tool>
<test-tool id="atlas"></test-tool>
<qivweb-viewerapplication qiv-external="1" qiv-menubarid="#menubar" qiv-viewerid="#viewer"
  qiv-painttoolid="#painter" qiv-landmarkcontrolid="#landmarks" qiv-atlastoolid="#atlas"
  qiv-blobanalyzerid="#missing" qiv-extrastatesave="1"></qivweb-viewerapplication>`;

test("the tools of a page have their entries, and their part in its state", async () => {
  const context = await browser.newContext();
  // Routes affect only requests made after they are set, so this has to come before the page is
  // opened.
  await context.route(/editor.html/, async (route) => {
    const page = await (await route.fetch()).text();
    // The lookarounds keep the body tags themselves, and the `s` flag lets the dot match line
    // breaks; without it a body of several lines would stay as it is.
    const body = page.replace(/(?<=<body>).*(?=<\/body>)/s, elements);
    await route.fulfill({ contentType: "text/html", body });
  });
  // Init scripts run before the page's own scripts and again on each load. The tools are therefore
  // defined when the application looks for them, and `calls` is empty again after a reload.
  await context.addInitScript(() => {
    const calls: string[] = [];
    class Tool extends HTMLElement {
      private open = false;
      isOpen = () => this.open;
      /**
       * Logs two entries, such as "show atlas" and "true"; the second one is the assignment that
       * opens the tool.
       */
      show = () => void calls.push(`show ${this.id}`, String((this.open = true)));
      getPointSets = () => [];
      getWorkReplacedBy = () => [];
      getElementState = () => ({ sets: ["a landmark"] });
      setElementState = (state: unknown) => calls.push(JSON.stringify(state));
    }
    class PaintTool extends HTMLElement {
      loadobjectmap = (file: string) => calls.push(`load ${file}`);
      createMenu = (menu: HTMLElement) => qivaraweb.webutil.createMenuItem(menu, "Clear Objectmap");
      addTools(menu: HTMLElement) {
        qivaraweb.webutil.createMenuItem(menu, "Create Objectmap");
        return Promise.resolve();
      }
    }
    customElements.define("test-tool", Tool);
    customElements.define("test-painttool", PaintTool);
    Object.assign(globalThis, { calls });
  });
  const page = await openPage(
    context,
    "editor.html?image=images/MNI_T1_2mm_stripped_ras.nii.gz&overlay=areas.nii.gz",
  );
  const calls = () => page.evaluate(() => (globalThis as unknown as { calls: string[] }).calls);
  await expect.poll(calls).toEqual(["load areas.nii.gz"]);
  const menus = await page.evaluate(() =>
    [...document.querySelectorAll("#qivmenuparent > li")].map((menu) =>
      [...menu.querySelectorAll("a")].map((entry) => entry.textContent.trim()),
    ),
  );
  // Menus are taken by position, and `others` has to be empty, so a fifth menu fails the test. The
  // first entry of each list is the menu's own title.
  const [first, paint, edit, tools, ...others] = menus;
  expect([first[0], first.at(-1)]).toEqual(["File", "Save Light Application State"]);
  expect(paint.slice(0, 2)).toEqual(["Objectmap", "Clear Objectmap"]);
  expect(edit.slice(-3)).toEqual(["App State Manager", "Viewer Info", "Atlas Tool"]);
  expect(tools).toEqual(["Tools", "Create Objectmap", "Landmark Editor"]);
  expect(others).toEqual([]);

  await choose(page, "Edit", "Atlas Tool");
  // The viewer's part is reduced to whether its image is empty, so that the rest can be compared
  // exactly.
  const state = await page.evaluate(() => {
    const { viewer1, ...others } = document
      .querySelector("qivweb-viewerapplication")!
      .getElementState();
    return { isEmpty: viewer1.image === "", ...others };
  });
  // The atlas tool is listed because the menu has just opened it. The landmark editor was never
  // opened, yet what its `getElementState` returns is stored.
  const stored = { sidetools: { atlascontrol: true }, landmarkcontrol: { sets: ["a landmark"] } };
  expect(state).toEqual({ isEmpty: true, ...stored });

  // Listening starts before the reload, since the warning comes while the application starts.
  const warnings: string[] = [];
  page.on("console", (message) => {
    if (message.type() === "warning") warnings.push(message.text());
  });
  await page.reload();
  // Exact equality also shows that the reload alone neither opens a tool nor restores a state.
  await expect.poll(calls).toEqual(["load areas.nii.gz"]);
  expect(warnings).toContain(
    'qivweb-viewerapplication finds nothing for qiv-blobanalyzerid="#missing".',
  );
  const text = JSON.stringify({ app: "editor2", params: stored });
  await dropFiles(page, [{ name: "tools.qivwebstate", buffer: Buffer.from(text) }]);
  await expect.poll(calls).toContain("show atlas");
  expect(await calls()).toContain(JSON.stringify(stored.landmarkcontrol));
  await context.close();
});
