import { reasonText } from "../core/reasontext.js";
import { setAutoColorMode } from "../coreweb/qivweb_css.js";
import * as webutil from "../coreweb/qiv_webutil.js";
import { readCommand, type ModuleCase } from "./casetext.js";
import { run_memory_test } from "./memorytest.js";
import { clampRange, run_tests } from "./moduletests.js";
import { islocal } from "./qiv_gettestdata.js";
import "./webtest.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-regressiontestelement": RegressionTestElement;
  }
}

const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!;

/** Keeps the number in a field between those of the first and the last case. */
export function clampField(field: HTMLInputElement, count: number): void {
  field.addEventListener("change", () => {
    field.value = String(clampRange(parseInt(field.value, 10), -1, count)[0]);
  });
}

/** The box is of use only where there are two kinds of data to choose from. */
export function showDataChoice(): void {
  const label = find<HTMLLabelElement>("#publicdatalabel");
  if (islocal()) label.hidden = false;
  else label.replaceChildren();
}

/** Keeps the buttons from starting a second run while there is one; failures go to the log. */
async function runAlone(work: () => Promise<void>): Promise<void> {
  const buttons = document.querySelectorAll<HTMLButtonElement>("#runtests, #runmemorytest");
  const enable = (enabled: boolean) => buttons.forEach((button) => (button.disabled = !enabled));
  enable(false);
  try {
    await work();
  } catch (error) {
    console.log("---- The run has ended:", reasonText(error));
  } finally {
    enable(true);
  }
}

function runFromForm(cases: ModuleCase[]): Promise<void> {
  return runAlone(() =>
    run_tests(
      cases,
      parseInt(find("#first").value, 10) || 0,
      parseInt(find("#last").value, 10),
      find<HTMLSelectElement>("#testname").value || "All",
      find("#webworker").checked,
      !webutil.inDesktopApp() && find("#fileserver").checked,
    ),
  );
}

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
  const fields = [find("#first"), find("#last")];
  clampRange(first, last, cases.length).forEach((value, i) => (fields[i].value = String(value)));
  for (const field of fields) clampField(field, cases.length);
  selector.value = webutil.getQueryParameter("testname") ?? "None";
  if (selector.selectedIndex < 0) selector.value = "None";
  find("#webworker").checked = readFlag("webworker");

  if (webutil.inDesktopApp()) {
    find("#runmemorytest").remove();
    find("#fileserverlabel").remove();
  } else {
    find("#fileserver").checked = readFlag("fileserver");
    find("#runmemorytest").addEventListener("click", () => runAlone(run_memory_test));
  }
  find<HTMLFormElement>("#checkform").addEventListener("submit", (event) => {
    event.preventDefault();
    void runFromForm(cases);
  });
  if (readFlag("run")) void runFromForm(cases);
}

async function startFunction(): Promise<void> {
  if (webutil.inDesktopApp()) find("#consolenote").remove();
  setAutoColorMode();
  // No other page needs the list.
  const { testlist } = await import("../../test/module_tests.json");
  initialize(testlist);
}

/**
 * Brings the controls of the page with the module checks to life. It shows nothing of its own.
 */
export class RegressionTestElement extends HTMLElement {
  connectedCallback(): void {
    showDataChoice();
    webutil.runAfterAllLoaded(startFunction);
  }
}

webutil.defineElement("qivweb-regressiontestelement", RegressionTestElement);
