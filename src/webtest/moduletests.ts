/** Runs the module checks that the user chose, one after the other, and reports them on the page. */
import { html, nothing, type TemplateResult } from "lit-html";
import { platform } from "#platform";
import * as genericio from "../core/qiv_genericio.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import { reasonText } from "../core/reasontext.js";
import * as webfileutil from "../coreweb/qiv_webfileutil.js";
import * as webutil from "../coreweb/qiv_webutil.js";
import { dovozavadi_wrapper } from "../wasm/dovozavadi_wrapper.js";
import { qivdate } from "../wasm/qivdate.js";
import type { WebWorkerController } from "../webcomponents/processing/qivweb_webworkercontroller.js";
import { readCommand, type ModuleCase } from "./casetext.js";
import { clampRange, find, runAlone } from "./checkform.js";
import { clearCapturedLog, getCapturedLog, replacesystemprint } from "./logcapture.js";
import {
  execute_compare,
  execute_test,
  type BackgroundRunner,
  type CaseFolders,
} from "./modulecases.js";
import { getbase } from "./qiv_gettestdata.js";
import * as report from "./regressionreport.js";
import { withTimeLimit } from "./timelimit.js";

/** How long a job in the background may take, in milliseconds. */
const longestJob = 120_000;

/** Folders of the cases' files. All are on the web site, or `data` is on a file server. */
const folders: CaseFolders = { data: "", models: "" };
/** Folder on the file server. The user is asked for it once, until the page is loaded again. */
let serverFolder = "";
let controller: WebWorkerController | null = null;

/** Empties the report, and returns a function that writes to its end. */
export function startReport(): (content: TemplateResult) => void {
  const place = find<HTMLElement>("#report");
  place.replaceChildren();
  return (content) => {
    place.append(webutil.contentNode(content));
    find("main").scrollTop = place.scrollHeight;
  };
}

/** Address of the folder with the data, on the web site that the user chose. */
export function getDataFolder(): string {
  const folder = getbase(find("#publicdata").checked);
  console.log("++++ Test Data Directory=", folder);
  return folder;
}

// The file server

export function disableServer(): void {
  webfileutil.setMode("local", false);
  folders.data = folders.models;
}

function askForFolder(): Promise<string> {
  return new Promise((resolve) => {
    webfileutil.askForFolder({ title: "Select Testdata directory" }, resolve);
  });
}

/** Takes the data from the file server; false when this page can't reach one. */
export async function enableServer(): Promise<boolean> {
  webfileutil.setMode("server", false);
  const server = genericio.getFileServerObject();
  if (!server) return false;
  if (server.getServerType?.() === "qivfileserver") {
    try {
      await server.authenticate?.();
    } catch (error) {
      disableServer();
      throw error;
    }
  }
  if (!serverFolder) {
    serverFolder = await askForFolder();
    if (!serverFolder) throw new Error("No folder was chosen.");
    const info = server.getServerInfo?.() ?? "";
    webutil.createAlert(`Connected to ${info}. Using ${serverFolder}/ as data directory on server`);
  }
  folders.data = `${serverFolder}/`;
  return true;
}

// The background worker

const runInBackground: BackgroundRunner = async (modulename, inputs, parameters) => {
  replacesystemprint(true);
  try {
    console.log(`wwww Job for the worker: ${modulename}`, parameters);
    const job = controller!.executeModule(modulename, inputs, parameters);
    const outputs = await withTimeLimit(job, longestJob, "The worker did not answer");
    for (const [name, output] of Object.entries(outputs))
      console.log(`wwww Received ${name}: ${output?.getDescription()}`);
    return outputs;
  } catch (error) {
    // Stop the worker, which might go on for ever.
    controller!.stop();
    throw error;
  } finally {
    replacesystemprint(false);
  }
};

function startWorker(): void {
  if (controller) return;
  controller = document.createElement("qivweb-webworkercontroller");
  document.body.append(controller);
}

// The run

type Write = (content: TemplateResult) => void;
type Outcome = keyof report.Outcomes;

function describeMemory(): TemplateResult | typeof nothing {
  const library = dovozavadi_wrapper.get_module();
  if (!library) return nothing;
  return html`<br />.... library memory=${library.memory.buffer.byteLength / 2 ** 20} MB`;
}

/** Runs one case and tells how it ended. */
async function runCase(
  number: number,
  testcase: ModuleCase,
  worker: boolean,
  write: Write,
): Promise<Outcome> {
  write(report.caseHead(number, readCommand(testcase).modulename, testcase, worker));
  clearCapturedLog();
  try {
    const started = performance.now();
    const module = await execute_test(testcase, folders, worker ? runInBackground : null);
    const time = report.seconds(performance.now() - started);
    write(html`
      <p>
        .... test execution time=${time}s${describeMemory()}<br />
        Test completed, now checking results.
      </p>
    `);
    const comparison = await execute_compare(module, testcase, folders);
    write(report.outcome(comparison, testcase.result));
    if (comparison.testresult !== testcase.result) return "failed";
    return testcase.result ? "passed" : "intentionallyfailed";
  } catch (error) {
    write(html`<p class="qivfailed">Test Failed ${reasonText(error)}</p>`);
    return "failed";
  } finally {
    write(report.details(getCapturedLog()));
  }
}

let hasOpenedTools = false;

/**
 * Opens the developer tools, which show what the algorithms print. The desktop program can only
 * toggle them, so this must happen only once.
 */
function openDeveloperTools(): void {
  if (!hasOpenedTools) platform.shell?.toggleDevTools();
  hasOpenedTools = true;
}

/**
 * Runs the cases from `first` to `last` whose module is `testname`, or all of them for "All"; "None"
 * only lists them.
 */
export async function run_tests(
  cases: ModuleCase[],
  first = 0,
  last = -1,
  testname = "All",
  worker = false,
  fileServer = false,
): Promise<void> {
  folders.data = folders.models = getDataFolder();
  openDeveloperTools();
  if (worker) startWorker();
  // Wait for the file server before the buttons are disabled: it never answers if the user closes
  // its dialog.
  if (fileServer) await enableServer();
  else disableServer();
  await runAlone(() => runRange(cases, first, last, testname, worker));
}

async function runRange(
  cases: ModuleCase[],
  first: number,
  last: number,
  testname: string,
  worker: boolean,
): Promise<void> {
  // Results are compared voxel by voxel, as they are stored.
  userpreferences.setImageOrientationOnLoad("None");

  const [begin, end] = clampRange(first, last, cases.length);
  const isListing = testname === "None";
  const write = startReport();
  write(
    isListing
      ? html`<h3>Listing Tests</h3>
          <hr />`
      : html`<h3>Running Tests</h3>
          <p>Executing tests ${begin}:${end} (Max index=${cases.length - 1}).</p>`,
  );
  if (!isListing && testname !== "All")
    write(
      html`<p>Only runnng tests with name=${testname}</p>
        <hr />`,
    );

  const outcomes: report.Outcomes = { passed: [], intentionallyfailed: [], failed: [] };
  const isDesktop = platform.environment === "desktop";
  const address = webutil.getWebPageURL();
  const started = performance.now();
  const count = end - begin + 1;
  let skipped = 0;
  for (let number = begin; number <= end; number++) {
    const testcase = cases[number];
    const { modulename } = readCommand(testcase);
    if (testname === "All" || testname.toLowerCase() === modulename.toLowerCase()) {
      outcomes[await runCase(number, testcase, worker, write)].push(number);
    } else {
      skipped += 1;
      if (isListing) write(listedCase(number, testcase, isDesktop ? null : address, worker));
    }
    const good = outcomes.passed.length + outcomes.intentionallyfailed.length;
    const bad = outcomes.failed.length;
    find("#summary").textContent =
      `Tests for version=${qivdate.date}: completed=${good + bad}/${count}, ` +
      `passed=${good}/${count}, failed=${bad}/${count}, skipped=${skipped}/${count}`;
  }

  if (isListing) {
    find("main").scrollTop = 0;
    return;
  }
  const query = `first=${begin}&last=${end}&testname=${testname}`;
  const isServer = Number(webfileutil.getMode() === "server");
  const link = `${address}?${query}&webworker=${Number(worker)}&fileserver=${isServer}&run=1`;
  write(html`
    <h3>All Tests Finished</h3>
    <p>.... total test execution time=${report.seconds(performance.now() - started)}s</p>
    ${
      isDesktop
        ? nothing
        : html`<p>
            To run this specific test directly click:
            <a href=${link} target="_blank" rel="noopener">${link}</a>
          </p>`
    }
  `);
  if (Object.values(outcomes).some((numbers) => numbers.length > 0))
    write(report.outcomeLists(outcomes));
}

/**
 * A line in the list of cases, with a link that runs this case. The desktop program can't open
 * pages by their address, so it has no links.
 */
function listedCase(
  number: number,
  { command }: ModuleCase,
  address: string | null,
  worker: boolean,
): TemplateResult {
  const name = `Test ${number}:`;
  if (address === null) return html`<p>${name} ${command}</p>`;
  const query = `first=${number}&last=${number}&testname=All&webworker=${Number(worker)}&run=1`;
  return html`<p><a href=${`${address}?${query}`}>${name}</a> ${command}</p>`;
}
