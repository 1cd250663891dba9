/** Hands the state of one application over to the page of another, through the browser's own store. */
import * as clipboard from "./qivweb_clipboard.js";

/** The state of an application; whoever takes it has to check what it holds. */
interface State {
  app: string;
}

/** A state on its way, with the name of its file and the mark that the link to it carries. */
interface HandedOver extends State {
  mark: string;
  filename: string;
}

const markStart = "state-";

/** Tells one state from the next. */
export const createMark = () => `${markStart}${Date.now()}`;

/**
 * Keeps the state for the application that wrote it, and gives the address that opens it there. Files
 * are named for patients, and addresses end up in logs and histories: they tell only the mark. Call it
 * right before going there, or the state of a patient would stay in the browser.
 */
export async function handOverState(
  state: State,
  filename: string,
  mark = createMark(),
): Promise<string> {
  await clipboard.setItem("lastappstate", { ...state, mark, filename } satisfies HandedOver);
  return new URL(`${state.app}.html?restorestate=${mark}`, location.href).href;
}

/**
 * Takes the state that a link means out of the browser's store. All pages share the place where it
 * waits, so that another one may have come since. In links written by hand stands a name in place of
 * the mark.
 */
export async function takeHandedOver(
  called: string,
): Promise<{ state: unknown; filename: string }> {
  const stored = (await clipboard.getItem("lastappstate")) as Partial<HandedOver> | null;
  const isOther = !!stored?.mark && stored.mark !== called;
  if (stored?.app && !isOther) {
    await clipboard.setItem("lastappstate", "");
    return { state: stored, filename: stored.filename ?? called };
  }
  const failure = "Failed to load application state";
  if (!called.startsWith(markStart)) throw new Error(`${failure} from ${called}`);
  const reason = isOther ? "Another state took its place" : "It has been opened before";
  throw new Error(`${failure}. ${reason}; load the file again.`);
}

/**
 * Why the page of this application can't be opened now; empty when it can, as far as anybody knows:
 * where no answer comes, the browser may still have a copy.
 */
export async function whyNotThere(app: string): Promise<string> {
  const answer = await fetch(`./${app}.html`).catch(() => null);
  if (!answer || answer.ok) return "";
  return answer.status === 404
    ? `There is no ${app} here.`
    : `The server does not give ${app} now. Please try again later.`;
}
