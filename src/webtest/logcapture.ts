/** Collects what the page logs, for reports. */
import type { JsonRecord } from "../core/types.js";

let text = "";
let log: typeof console.log | null = null;

function describe(value: unknown): string {
  if (typeof value !== "object" || value === null) return `${String(value)} `;
  if ("length" in value) return ` [${Array.from(value as ArrayLike<unknown>).join(" ")} ] `;
  const members = Object.entries(value as JsonRecord).map(([key, item]) => `${key}: ${item} `);
  return ` { ${members.join("")} } `;
}

/** Starts or stops collecting the lines of the log, which still appear in the console. */
export function replacesystemprint(on = true): void {
  if (on === Boolean(log)) return;
  if (log) {
    console.log = log;
    log = null;
    return;
  }
  const print = (log = console.log);
  clearCapturedLog();
  console.log = (...values: unknown[]) => {
    print(...values);
    text += `${values.map(describe).join("")}\n`;
  };
}

export function clearCapturedLog(): void {
  text = "";
}

export function getCapturedLog(): string {
  return text;
}
