/**
 * The door for what people have made on a page and no file has yet. Whatever replaces or removes
 * such work passes through `replaceWork`, so that nobody loses it without a word.
 */
import { html } from "lit-html";
import { showDialog } from "./toolkit/modals.js";

/** An image, a matrix, a set of landmarks … */
interface MadeObject {
  filename: string;
  /** Says whether there is nothing to lose, for what people can empty. */
  isEmpty?(): boolean;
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

/** `copy` is as unsaved as the work for which it stands. */
export function copyMarks(work: object, copy: object): void {
  if (unsaved.has(work)) unsaved.add(copy);
  edits.set(copy, countEdits(work));
}

export function isUnsaved(work: Work): boolean {
  return work !== null && unsaved.has(work) && !work.isEmpty?.();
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

/** Whether all work that `getWork` gives may go, also what has come while a question stood. */
async function mayGo(getWork: () => Iterable<Work>): Promise<boolean> {
  for (let agreed: Work[] = []; ;) {
    const work = [...getWork()];
    if (work.every((part) => agreed.includes(part))) return true;
    if (!(await mayLose(work))) return false;
    agreed = work;
  }
}

/** Settles when the last question has been answered, and the answer followed. */
let lastAnswer: Promise<unknown> = Promise.resolve();

/**
 * Replaces or removes work, all of which `getWork` names. Asks first when a part of it is in no file
 * and at no other place of the page. False says that it was to stay, and that nothing has happened.
 */
export async function replaceWork(
  getWork: () => Iterable<Work>,
  replace: () => unknown,
): Promise<boolean> {
  let isFree = false;
  let replaced: unknown;
  // One question at a time: by its answer the next one may have nothing left to ask about.
  const answer = lastAnswer.then(async () => {
    isFree = await mayGo(getWork);
    if (isFree) replaced = replace();
  });
  lastAnswer = answer.catch(() => {});
  await answer;
  await replaced;
  return isFree;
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
