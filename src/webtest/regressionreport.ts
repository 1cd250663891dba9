/** Texts that the module checks write to their page. */
import { html, nothing, type TemplateResult } from "lit-html";
import type { ModuleCase } from "./casetext.js";
import type { CaseComparison } from "./modulecases.js";

/**
 * Rounds to two decimals and keeps trailing zeros, so 1234 gives "1.23" and 500 gives "0.50".
 */
export const seconds = (milliseconds: number) => (milliseconds / 1000).toFixed(2);

/**
 * The headings use this as their id and the lists at the end use it as their link target, so both
 * must go on calling this function. Number 7 gives "Test_7".
 */
export const anchorName = (number: number) => `Test_${number}`;

export function caseHead(
  number: number,
  modulename: string,
  { command, test, result }: ModuleCase,
  inWorker: boolean,
): TemplateResult {
  return html`
    <h4 class="qivcheckcase" id=${anchorName(number)}>Test ${number}: ${modulename}</h4>
    <ul>
      <li>Command: ${command}</li>
      <li>Test details: ${test}</li>
      <li>Should pass: ${result}</li>
    </ul>
    ${inWorker ? html`<p>Running in WebWorker</p>` : nothing}
  `;
}

function comparisonText(comparison: CaseComparison): TemplateResult {
  // The sign states how the value really lies, so it turns round when the comparison fails. With
  // "cc" a pass shows ">" and a failure "<"; with another metric a pass shows "<" and a failure
  // ">".
  const { type, metric, threshold, testresult, value, modulename } = comparison;
  // Correlations have to be above their threshold, differences below.
  const sign = testresult === (metric === "cc") ? ">" : "<";
  // This verdict is about the comparison alone. Whether the result was the wanted one is decided
  // in outcome.
  const verdict = testresult
    ? html`<span class="qivpassed">passed</span>.`
    : html`<span class="qivfailed">failed</span>. Module produced output significantly different
        from expected.`;
  return html`
    <strong>Comparing ${type} using ${metric} and threshold=${threshold}</strong>
    Module ${modulename} test ${verdict}<br />
    deviation (${metric}) from expected: ${value} ${sign} ${threshold}
  `;
}

/** Tells how a case ended, with failures in red. */
export function outcome(comparison: CaseComparison, wanted: boolean): TemplateResult {
  const text = comparisonText(comparison);
  // A comparison that passes although it should fail is a failure of the case too, so the two
  // flags are compared with each other rather than testresult being read alone.
  if (comparison.testresult !== wanted)
    return html`
      <p class="qivfailed">${text}</p>
      <h4 class="qivfailed">T E S T&nbsp; F A I L E D</h4>
    `;
  // From here on the result is the wanted one, so wanted being false means that the comparison
  // failed as it should.
  const note = html`<br /><strong>This is OK as this test WAS EXPECTED to fail!</strong>`;
  return html`<p>${text}${wanted ? nothing : note}</p>`;
}

/**
 * The log goes in as a text value, which lit-html doesn't read as markup, and the pre element
 * keeps its line breaks.
 */
export function details(log: string): TemplateResult {
  return html`
    <details>
      <summary>Details</summary>
      <pre>${log}</pre>
    </details>
    <hr />
  `;
}

/** Numbers of the cases, grouped by how they ended. */
export interface Outcomes {
  passed: number[];
  /**
   * Kept apart from passed, though the heading in outcomeLists counts these as passed as well.
   */
  intentionallyfailed: number[];
  failed: number[];
}

export function outcomeLists({ passed, intentionallyfailed, failed }: Outcomes): TemplateResult {
  const lists: [string, number[]][] = [
    ["Passed", passed],
    ["Intentionally Failed (which means passed)", intentionallyfailed],
    ["Actual Failed", failed],
  ];
  const links = (numbers: number[]) =>
    numbers.map((number, i) => {
      const name = anchorName(number);
      // The separator goes before each link but the first, so no comma is left at the end.
      return html`${i > 0 ? ", " : nothing}<a href=${`#${name}`}>${name}</a>`;
    });
  return html`
    ${lists.map(
      ([name, numbers]) => html`
        <h4>${name}</h4>
        <p>${numbers.length > 0 ? links(numbers) : "None"}</p>
      `,
    )}
    <hr />
  `;
}
