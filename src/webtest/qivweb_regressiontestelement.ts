/*
 * Connects a form on the page with the functions that run the module checks. Once the element is
 * in the page and loading has finished, the list of cases is fetched and the form is filled from
 * the page's address. A submit, or the run flag in the address, then reads the settings back out
 * of the form, so the form has to be filled before a run starts. A run that rejects ends as a line
 * in the console.
 */
import { platform } from "#platform";
import { reasonText } from "../core/reasontext.js";
import { setAutoColorMode } from "../coreweb/qivweb_css.js";
import * as webutil from "../coreweb/qiv_webutil.js";
import { refuseFiles } from "../coreweb/toolkit/page.js";
import { readCommand, type ModuleCase } from "./casetext.js";
import { clampRange, fillRange, find, runAlone, showDataChoice } from "./checkform.js";
import { run_memory_test } from "./memorytest.js";
import { run_tests } from "./moduletests.js";
import "./webtest.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-regressiontestelement": RegressionTestElement;
  }
}

function logFailure(error: unknown): void {
  console.log("---- The run has ended:", reasonText(error));
}

function runFromForm(cases: ModuleCase[]): Promise<void> {
  // An empty or unreadable first number counts as 0, while an unreadable last number is handed on
  // as NaN. The environment is asked before #fileserver is looked up, because the desktop page
  // drops that label and never sets the box.
  return run_tests(
    cases,
    parseInt(find("#first").value, 10) || 0,
    parseInt(find("#last").value, 10),
    find<HTMLSelectElement>("#testname").value || "All",
    find("#webworker").checked,
    platform.environment !== "desktop" && find("#fileserver").checked,
  ).catch(logFailure);
}

/**
 * Only a number other than 0 switches a flag on: "1" gives true, while "0", "true" and a missing
 * parameter give false, the last two by way of NaN.
 */
function readFlag(name: string): boolean {
  return Boolean(parseInt(webutil.getQueryParameter(name) ?? "", 10));
}

/** Fills the form with the cases and with what the page's address asks for. */
function initialize(cases: ModuleCase[]): void {
  const selector = find<HTMLSelectElement>("#testname");
  const names = new Set(cases.map((testcase) => readCommand(testcase).modulename));
  for (const name of [...names].sort()) selector.add(new Option(name, name));

  const [first, last] = ["first", "last"].map((name) =>
    parseInt(webutil.getQueryParameter(name) ?? "", 10),
  );
  fillRange(clampRange(first, last, cases.length), cases.length);
  // The names have to be in the list by now, since a select takes only the value of an option it
  // has. An unknown name leaves selectedIndex at -1, and the next line then falls back to "None".
  selector.value = webutil.getQueryParameter("testname") ?? "None";
  if (selector.selectedIndex < 0) selector.value = "None";
  find("#webworker").checked = readFlag("webworker");

  if (platform.environment === "desktop") {
    find("#runmemorytest").remove();
    find("#fileserverlabel").remove();
  } else {
    find("#fileserver").checked = readFlag("fileserver");
    find("#runmemorytest").addEventListener("click", () =>
      runAlone(run_memory_test).catch(logFailure),
    );
  }
  find<HTMLFormElement>("#checkform").addEventListener("submit", (event) => {
    event.preventDefault();
    void runFromForm(cases);
  });
  // This comes last because the run takes its settings from the form filled above.
  if (readFlag("run")) void runFromForm(cases);
}

async function startFunction(): Promise<void> {
  if (platform.environment === "desktop") find("#consolenote").remove();
  setAutoColorMode();
  // Load the list here, since no other page needs it.
  const { testlist } = await import("../../test/module_tests.json");
  initialize(testlist);
}

/** Runs the controls of the page with the module checks. The element itself shows nothing. */
export class RegressionTestElement extends HTMLElement {
  connectedCallback(): void {
    refuseFiles();
    showDataChoice();
    webutil.runAfterAllLoaded(startFunction);
  }
}

webutil.defineElement("qivweb-regressiontestelement", RegressionTestElement);
