/**
 * Runs other programs and logs their output. Only desktop pages and the command line can do this.
 */
import { platform } from "#platform";
import { getTime } from "./qiv_util.js";
import type { LocalMachine } from "./platform/types.js";
import { reasonText } from "./reasontext.js";

export { getTime };

/** A program and its arguments. They are passed on unchanged, as no shell reads them. */
export type Command = readonly [program: string, ...args: string[]];

/**
 * Gets a program's output as it comes. If it returns `false` for normal output, it gets no more.
 */
export type OutputReader = (text: string, isError: 0 | 1) => unknown;

const isDesktop = platform.environment === "desktop";

function machine(): LocalMachine {
  if (platform.local) return platform.local;
  throw new Error("Other programs can't be run from a page in a browser.");
}

/** The folder in which to start a program. Desktop pages have no default for it. */
function folderFor(dir: string | undefined): string | undefined {
  return dir ?? (isDesktop ? undefined : platform.programFolder);
}

function logStart(command: Command, dir: string | undefined, colored: boolean): void {
  const [place, line] = [`${dir}>`, `${command.join(" ")}\n`];
  const colors = colored ? platform.local?.termcolors : undefined;
  console.log(`${getTime()} ${colors?.green(place) ?? place}${colors?.red(line) ?? line}`);
}

/** Also prints a program's output on the terminal, if there is one. */
function showOnTerminal(text: string, isError: boolean): void {
  if (isDesktop) return;
  const { red, yellow } = machine().termcolors;
  process.stdout.write(isError ? red(text) : yellow(text));
}

interface Reports {
  take(text: string, isError: boolean): void;
  /** Called when the program ends. `code` is null if it was killed. */
  end(code: number | null): void;
  fail(error: unknown): void;
}

function start([program, ...args]: Command, cwd: string | undefined, reports: Reports): void {
  try {
    const child = machine().child_process.spawn(program, args, { cwd });
    // With an encoding, characters that are split between two chunks are put together.
    child.stdout.setEncoding("utf8").on("data", (text: string) => reports.take(text, false));
    child.stderr.setEncoding("utf8").on("data", (text: string) => reports.take(text, true));
    child.on("error", reports.fail);
    // Unlike "exit", "close" comes after the last output.
    child.on("close", reports.end);
  } catch (error) {
    reports.fail(error);
  }
}

function runAndWait([program, ...args]: Command, cwd: string | undefined): string {
  try {
    return machine().child_process.execFileSync(program, args, {
      cwd,
      encoding: "utf8",
      maxBuffer: Infinity,
    });
  } catch (error) {
    return `error ${reasonText(error)}`;
  }
}

/**
 * Runs a program. With `done` 0 it waits and returns the output, or "error " and the reason. If
 * `done` is a function, it returns at once, and later calls `done` with whether the program ran and
 * its exit code.
 * @public
 */
export function executeCommand(command: Command, dir?: string, done?: 0): string;
export function executeCommand(
  command: Command,
  dir: string | undefined,
  done: (ran: boolean, code: number | null) => void,
  printfn?: OutputReader,
): void;
export function executeCommand(
  command: Command,
  dir?: string,
  done: 0 | ((ran: boolean, code: number | null) => void) = 0,
  printfn?: OutputReader,
): string | void {
  const folder = folderFor(dir);
  logStart(command, folder, true);
  if (done === 0) return runAndWait(command, folder);

  const toLog: OutputReader = (text) => (console.log(text), true);
  let reader = printfn ?? (isDesktop ? toLog : undefined);
  let isOver = false;
  const finish = (ran: boolean, code: number | null) => {
    if (!isOver) done(ran, code);
    isOver = true;
  };
  start(command, folder, {
    take(text, isError) {
      showOnTerminal(isError ? text : `${text.trim()}\n`, isError);
      const answer = reader?.(isError ? text : text.trim(), isError ? 1 : 0);
      if (!isError && !answer) reader = undefined;
    },
    end: (code) => finish(true, code),
    fail(error) {
      console.log(" error ", error);
      finish(false, 1);
    },
  });
}

/**
 * Runs a program and gives all its output, with the exit code at the end. It doesn't fail for any
 * exit code.
 */
export function executeCommandAndLog(
  command: Command,
  dir?: string,
  printfn?: OutputReader,
): Promise<string> {
  const folder = folderFor(dir);
  logStart(command, folder, !isDesktop);
  return new Promise((resolve, reject) => {
    let log = "";
    start(command, folder, {
      take(text, isError) {
        printfn?.(text, isError ? 1 : 0);
        showOnTerminal(text, isError);
        log += text;
      },
      end: (code) => resolve(`${log}\n exit code =${code}`),
      fail: reject,
    });
  });
}
