/**
 * Makes the states that the checks of displays load, and takes their pictures from the running
 * pages. Look at each of them before you keep it:
 *
 *     node tools/makedisplaydata.mjs
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { decode, encode } from "fast-png";
import { runnerImport } from "vite";
import { root } from "./install.mjs";
import { openPages } from "./runningpages.mjs";

const folder = join(root, "test/webtestdata");
/**
 * Vite runs the TypeScript module here, without the project's own configuration.
 */
const { module } = await runnerImport(join(root, "tools/checkdata/displaystates.ts"), {
  root,
  configFile: false,
});
await module.makeDisplayStates(join(root, "src/images"), (name, content) =>
  writeFileSync(join(folder, name), content),
);

/**
 * Builds a change with only the keys that differ from the base state. Further data are spread
 * last, so they can also replace the display mode.
 */
const orthogonal = (displaymode, data = {}, colormap = {}) => ({
  activeViewer: 1,
  viewer1: { colormap, data: { displaymode, ...data } },
});
/**
 * The same for the second viewer. Given data win over the defaults: areasmosaic gets 2 rows and 2
 * columns but keeps the increment of 3.
 */
const mosaic = (displaymode, data = {}, colormap = {}) => ({
  activeViewer: 2,
  viewer2: { colormap, data: { displaymode, numrows: 3, numcols: 3, increment: 3, ...data } },
});
const activity = { funcmode: "Overlay", minth: 20, maxth: 80 };
/**
 * Other settings, such as rendermode, land beside the parameters, not among them.
 */
const node = (number, others = {}) => ({
  connectivity: { parameters: { mode: "Single Node", node: number, thickness: 3 }, ...others },
});
const [brainOnly, circleOnly] = [6, 8];

/** How each small state differs from its base. */
const changes = {
  slices: orthogonal("Slices"),
  mosaic: mosaic("Axial", { first: 6 }),
  activity: orthogonal("Axial", {}, activity),
  activity3d: orthogonal("Slices+3D", {}, activity),
  activitymosaic: mosaic("Coronal", { first: 6 }, activity),
  areas: orthogonal("Coronal"),
  areasmosaic: mosaic("Axial", { first: 8, numrows: 2, numcols: 2 }),
  areasside: mosaic("Sagittal", { first: 5 }, { opacity: 0.4 }),
  frame: orthogonal("Sagittal", { tcoord: 1 }),
  framemosaic: mosaic("Sagittal", { first: 6, tcoord: 2 }),
  connnode: node(91),
  connlobe: { connectivity: { parameters: { mode: "Single Lobe", lobe: "R-Temporal" } } },
  connbrain: node(151, { rendermode: brainOnly }),
  conncircle: node(13, { rendermode: circleOnly }),
};

const { address, browser, close } = await openPages();
const data = `${address}test/webtestdata/`;

/**
 * Loads the base state, changes it, and returns the small state that the application would save.
 */
async function makeState(page, base, change) {
  // This function runs inside the page and can't see the variables of this script, so both values
  // are handed over as an argument.
  await page.evaluate(
    async ([base, change]) => {
      const application = document.querySelector("#viewerapplication");
      // Changes the state in place and goes down into objects that it already has. A change of
      // viewer1.data.displaymode thus leaves the other data of viewer1 alone, and an empty
      // colormap alters nothing in an existing one.
      const merge = (state, change) => {
        for (const [key, value] of Object.entries(change)) {
          if (typeof value === "object" && state[key]) merge(state[key], value);
          else state[key] = value;
        }
        return state;
      };
      await application.loadApplicationState(base);
      // The merge writes into its first argument, so it gets a copy.
      const state = structuredClone(application.getElementState());
      // The cameras still point at the former slices, so they are reset.
      for (const viewer of [state.viewer1, state.viewer2]) delete viewer?.subviewers;
      application.setElementState(merge(state, change), application.applicationName);
    },
    [base, change],
  );
  const lines = page.getByRole("button", { name: "Create Lines" });
  // The click comes between the two evaluations, so that the state read below is the one after the
  // button was pressed.
  if (change.connectivity) await lines.click();
  return page.evaluate(() => {
    const application = document.querySelector("#viewerapplication");
    const params = application.getElementState();
    return JSON.stringify({ app: application.applicationName, params }, null, 2) + "\n";
  });
}

/** Reduces the colours of a picture, which makes its file three times smaller. */
function shrink(file) {
  // Rounds to multiples of 16: 100 becomes 96. 250 would become 256, which doesn't fit into a
  // byte, so it is cut to 255.
  const step = 16;
  const { width, height, data } = decode(file);
  // Drops each fourth value, the opacity, as the new picture has three channels.
  const colours = data.filter((_, i) => i % 4 < 3);
  const rounded = colours.map((value) => Math.min(step * Math.round(value / step), 255));
  return encode({ width, height, data: rounded, channels: 3 }, { zlib: { level: 9 } });
}

const lists = JSON.parse(readFileSync(join(folder, "displaytests.json"), "utf8"));
/**
 * Maps each list in displaytests.json to the page that shows its displays.
 */
const pages = { overlay: "qivwebdisplaytest", connviewer: "qivwebdisplaytest2" };
for (const [list, name] of Object.entries(pages)) {
  const page = await browser.newPage({ viewport: { width: 1420, height: 1100 } });
  await page.goto(`${address}${name}.html`);
  await page.waitForFunction(() => document.querySelector("#last")?.value);
  // The promise is returned from the page, so evaluate waits until it is settled.
  await page.evaluate(
    () => document.querySelector("#viewerapplication").applicationInitializedPromiseList[0],
  );
  for (const { base, state, comparison, result } of lists[list]) {
    // Entries without a truthy result get neither a state nor a picture here.
    if (!result) continue;
    if (state) {
      // "slices.state" takes the change called slices. A state without an entry in changes would
      // make makeState fail, as it reads the keys of the change.
      const change = changes[state.replace(".state", "")];
      writeFileSync(join(folder, state), await makeState(page, data + base, change));
    }
    // The picture is taken after the state was written, so it shows the new one. Without a state,
    // only the base is passed on.
    const picture = await page.evaluate(
      async ([base, state]) => {
        const checks = document.querySelector("qivweb-displayregressionelement");
        return (await checks.takePicture(base, state)).picture.toDataURL("image/png");
      },
      [data + base, state && data + state],
    );
    // A data URL has its base64 text after the comma.
    writeFileSync(join(folder, comparison), shrink(Buffer.from(picture.split(",")[1], "base64")));
    console.log(`made ${comparison}`);
  }
  await page.close();
}
await close();
process.exit();
