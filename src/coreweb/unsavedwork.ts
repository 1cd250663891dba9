/**
 * The door for what people have made on a page and no file has yet. Whatever replaces or removes
 * such work passes through `replaceWork`, so that nobody loses it without a word.
 */
import { html } from "lit-html";
import { showDialog } from "./toolkit/modals.js";

/** An image, a matrix, a set of landmarks … */
interface MadeObject {
  filename: string;
}

type Work = MadeObject | null;
type Holder = () => Iterable<Work>;

const unsaved = new WeakSet<object>();
/** How often people have changed an object themselves. */
const edits = new WeakMap<object, number>();
const holders = new Set<Holder>();
let tasksUnderWay = 0;
let hasAgreedToLeave = false;

export function markAsUnsaved(work: object): void {
  unsaved.add(work);
}

/** For what people have changed by hand, which no program can make again. */
export function markAsEdited(work: object): void {
  edits.set(work, countEdits(work) + 1);
  markAsUnsaved(work);
}

export function countEdits(work: object | null): number {
  return (work && edits.get(work)) ?? 0;
}

/** Whether somebody has changed it by hand, and has not saved it since. */
export function isHandwork(work: Work): boolean {
  return isUnsaved(work) && countEdits(work) > 0;
}

export function markAsSaved(work: object): void {
  unsaved.delete(work);
}

function isUnsaved(work: Work): boolean {
  return work !== null && unsaved.has(work);
}

/** Everything that is held on the page. */
function heldWork(): Work[] {
  return [...holders].flatMap((holder) => [...holder()]);
}

function askBeforeLeaving(event: BeforeUnloadEvent): void {
  if (hasAgreedToLeave) return;
  if (tasksUnderWay > 0 || heldWork().some(isUnsaved)) event.preventDefault();
}

/**
 * The page asks before it closes while `holder` gives something unsaved, until the signal says that
 * the holder has left the page.
 */
export function holdWork(holder: Holder, signal: AbortSignal): void {
  holders.add(holder);
  window.addEventListener("beforeunload", askBeforeLeaving);
  signal.addEventListener("abort", () => holders.delete(holder));
}

/** Does not ask once more: the user has agreed to lose everything. */
export function leaveFor(address: string): void {
  hasAgreedToLeave = true;
  location.assign(address);
}

/**
 * Asks before work leaves its places on the page, if a part of it is in no file and at no other place.
 * True means go on.
 */
async function mayLose(work: Work[]): Promise<boolean> {
  const held = heldWork();
  const countIn = (list: Work[], part: Work) => list.filter((other) => other === part).length;
  const lost = [...new Set(work)].filter(
    (part) => isUnsaved(part) && countIn(held, part) <= countIn(work, part),
  );
  if (lost.length === 0) return true;
  const names = lost.map((part) => part!.filename || "An image without a name");
  return new Promise((resolve) => {
    let agreed = false;
    // The first button answers to a hasty Enter.
    showDialog({
      message: html`<strong>${names.join(", ")}</strong> has not been saved and would be lost.`,
      buttons: [
        { name: "Cancel" },
        { name: "Go on without saving", type: "danger", callback: () => (agreed = true) },
      ],
    }).on("hidden", () => resolve(agreed));
  });
}

/**
 * Replaces or removes work, all of which `goes` names. Asks first when a part of it is in no file and
 * at no other place of the page, and asks again when more of it has come while the question stood.
 * False says that it was to stay, and that nothing has happened.
 */
export async function replaceWork(
  goes: () => Iterable<Work>,
  replace: () => unknown,
): Promise<boolean> {
  let agreed: Work[] | null = null;
  for (;;) {
    const work = [...goes()];
    if (agreed && work.every((part) => agreed!.includes(part))) break;
    if (!(await mayLose(work))) return false;
    agreed = work;
  }
  await replace();
  return true;
}

/** The page asks before it closes until the task is done. */
export async function finishBeforeLeaving<Result>(task: () => Promise<Result>): Promise<Result> {
  window.addEventListener("beforeunload", askBeforeLeaving);
  tasksUnderWay++;
  try {
    return await task();
  } finally {
    tasksUnderWay--;
  }
}

/** Saves work by `save`, and takes it for unsaved again when that fails. */
export async function saveWork<Result>(work: Work[], save: () => Promise<Result>): Promise<Result> {
  const saved = work.filter(isUnsaved) as object[];
  // Changes from now on are not in the file.
  saved.forEach(markAsSaved);
  try {
    return await finishBeforeLeaving(save);
  } catch (error) {
    saved.forEach(markAsUnsaved);
    throw error;
  }
}
