/** Hands the state of one application over to the page of another, through the browser's own store. */
import * as clipboard from "./qivweb_clipboard.js";

/**
 * The state of an application. The application that takes it must check the rest of its content.
 */
interface State {
  app: string;
}

/** A state that waits to be opened, with its file name and the mark that its link carries. */
interface HandedOver extends State {
  mark: string;
  filename: string;
}

const markStart = "state-";

/** Makes a new mark, by which a link names a state. */
export const createMark = () => `${markStart}${Date.now()}`;

/**
 * Stores a state for the application that wrote it, and gives the address that opens it there. The
 * address contains only the mark: addresses end up in logs and histories, and file names may name a
 * patient. Call this right before leaving for that address, or the state would stay in the browser.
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
 * Takes the state that a link names out of the browser's store. `called` is the mark of the state,
 * or a name in links that were written by hand. All pages share one place in the store, so another
 * state may have replaced this one.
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
 * The reason why the page of an application can't be opened now, or "" if it probably can. When the
 * server doesn't answer, the browser may still have a copy of the page.
 */
export async function whyNotThere(app: string): Promise<string> {
  const answer = await fetch(`./${app}.html`).catch(() => null);
  if (!answer || answer.ok) return "";
  return answer.status === 404
    ? `There is no ${app} here.`
    : `The server can't deliver the page ${app} now. Please try again later.`;
}
