/**
 * Keeps people from losing what they have made on a page and not saved yet. Whatever replaces or
 * removes such work goes through `replaceWork`, which asks first.
 */
import { html } from "lit-html";
import { showDialog } from "./toolkit/modals.js";

/** A piece of work: an image, a matrix, a set of landmarks … */
interface MadeObject {
  filename: string;
  /** Whether there is nothing in it that could be lost. */
  isEmpty?(): boolean;
  /** Gives the content as a text. Small work has this, so that nobody has to report its changes. */
  getContent?(): string;
}

type Work = MadeObject | null;
type WorkList = () => Iterable<Work>;

/**
 * Stands for the content of a piece of work: equal revisions mean equal content. For small work it
 * is the content itself, for images a token that is new after each change.
 */
export type Revision = string | { readonly isByHand: boolean };

interface Holder {
  getWork: WorkList;
  getHiddenWork: (leaving: readonly Work[]) => Iterable<Work>;
}

/** The revision of an image that hasn't changed since it was loaded. */
const unchanged: Revision = { isByHand: false };
const revisions = new WeakMap<object, Revision>();
const savedRevisions = new WeakMap<object, Revision>();
/** For work that a module went on with: the revision that it took, and its result. */
const continuations = new WeakMap<object, { revision: Revision; result: object }>();
const holders = new Set<Holder>();
let tasksUnderWay = 0;
let hasAgreedToLeave = false;

export function revisionOf(work: object): Revision {
  return (work as MadeObject).getContent?.() ?? revisions.get(work) ?? unchanged;
}

/** Call this after undoing a change of an image: it has the content of that revision again. */
export function returnToRevision(work: object, revision: Revision): void {
  revisions.set(work, revision);
}

/** Marks a new result of a program, or work that a program has changed. */
export function markAsUnsaved(work: object): void {
  revisions.set(work, { isByHand: false });
}

/** Marks work that no program can make again, such as what the user has changed by hand. */
export function markAsEdited(work: object): void {
  revisions.set(work, { isByHand: true });
}

/**
 * Notes that a module went on with a piece of work, as when it smooths painted regions. Whoever
 * saves the result has saved the work.
 */
export function markAsContinued(work: object, revision: Revision, result: object): void {
  continuations.set(work, { revision, result });
}

function isSavedInResult(work: object): boolean {
  const next = continuations.get(work);
  if (!next || next.revision !== revisionOf(work)) return false;
  const saved = savedRevisions.get(next.result) ?? unchanged;
  return saved !== unchanged || isSavedInResult(next.result);
}

/** Whether this work is in no file and no program can make it again. */
export function isHandwork(work: Work): boolean {
  if (!work || !isUnsaved(work) || isSavedInResult(work)) return false;
  const revision = revisionOf(work);
  return typeof revision === "string" || revision.isByHand;
}

/** Call this when unsaved work loses what a module made it from: from now on it is handwork. */
export function markAsIrreplaceable(work: object): void {
  const revision = revisionOf(work);
  // Work that was handwork before keeps its revision, since its content is still the same.
  const isMade = typeof revision !== "string" && !revision.isByHand;
  if (isMade && isUnsaved(work as MadeObject)) markAsEdited(work);
}

/** Marks work as saved. `revision` is the one that was written to the file. */
export function markAsSaved(work: object, revision = revisionOf(work)): void {
  savedRevisions.set(work, revision);
}

/**
 * Makes a piece of work for settings and lists, which are no objects of their own. Its present
 * content counts as saved.
 */
export function startWork(filename: string, getContent: () => string): MadeObject {
  const work = { filename, getContent };
  markAsSaved(work);
  return work;
}

/** Marks a copy as unsaved if `work` is, since both have the same content. */
export function copyMarks(work: object, copy: object): void {
  revisions.set(copy, revisionOf(work));
  savedRevisions.set(copy, savedRevisions.get(work) ?? unchanged);
  const continuation = continuations.get(work);
  if (continuation) continuations.set(copy, continuation);
}

/** Whether the content of this work differs from what was saved last. */
export function isUnsaved(work: Work): boolean {
  if (work === null || work.isEmpty?.()) return false;
  return revisionOf(work) !== (savedRevisions.get(work) ?? unchanged);
}

/** All work on the page. */
function heldWork(): Work[] {
  return [...holders].flatMap(({ getWork }) => [...getWork()]);
}

function askBeforeLeaving(event: BeforeUnloadEvent): void {
  const isLost = !hasAgreedToLeave && heldWork().some(isUnsaved);
  // The user may still decide to stay, and must be asked the next time.
  hasAgreedToLeave = false;
  if (tasksUnderWay > 0 || isLost) event.preventDefault();
}

/**
 * Registers work, so that the page asks before it closes or loses a part of it. `signal` ends this
 * when the element that holds the work leaves the page. `getHiddenWork` gives the work that is lost
 * together with other work, such as the history of an image.
 */
export function holdWork(
  getWork: WorkList,
  signal: AbortSignal,
  getHiddenWork: Holder["getHiddenWork"] = () => [],
): void {
  const holder = { getWork, getHiddenWork };
  holders.add(holder);
  window.addEventListener("beforeunload", askBeforeLeaving);
  signal.addEventListener("abort", () => holders.delete(holder));
}

/** Goes to another page without asking: the user has already agreed to lose all work. */
export function leaveFor(address: string): void {
  hasAgreedToLeave = true;
  location.assign(address);
}

/** The parts of this work that stand nowhere else on the page. */
function withoutOtherPlace(work: Work[]): Work[] {
  const held = heldWork();
  const countIn = (list: Work[], part: Work) => list.filter((other) => other === part).length;
  return [...new Set(work)].filter((part) => countIn(held, part) <= countIn(work, part));
}

/**
 * The parts that would be lost if this work were removed: they are in no file, and nowhere else on
 * the page.
 */
export function findLost(work: Work[]): MadeObject[] {
  return withoutOtherPlace(work).filter((part): part is MadeObject => isUnsaved(part));
}

/** Says what would be lost, as the two halves of a sentence without its full stop. */
export function describeLoss(lost: MadeObject[]): [names: string, loss: string] {
  const names = [...new Set(lost.map((part) => part.filename || "An image without a name"))];
  return [
    names.join(", "),
    `${names.length > 1 ? "have" : "has"} not been saved and would be lost`,
  ];
}

/**
 * Asks the user if something would be lost when this work is removed. `hidden` is the part of the
 * work that isn't on show. Gives true if the work may be removed.
 */
async function mayLose(work: Work[], hidden: Work[]): Promise<boolean> {
  const lost = findLost(work);
  if (lost.length === 0) return true;
  const [names, loss] = describeLoss(lost);
  const isHidden = lost.some((part) => hidden.includes(part));
  const firstSteps = isHidden
    ? "Cancel, then Undo or Redo (under More) in a module's panel until it is on show,"
    : "Cancel";
  return new Promise((resolve) => {
    let agreed = false;
    // The first button has the focus, so a hasty Enter loses nothing.
    showDialog({
      message: html`
        <p><strong>${names}</strong> ${loss}.</p>
        <p class="mb-0">To keep your work, choose ${firstSteps} and save it.</p>
      `,
      buttons: [
        { name: "Cancel" },
        { name: "Go on without saving", type: "danger", callback: () => (agreed = true) },
      ],
    }).on("hidden", () => resolve(agreed));
  });
}

/**
 * Whether all work that `getWork` gives may be removed. Asks again if more has come while a
 * question was open.
 */
async function mayGo(getWork: WorkList): Promise<boolean> {
  for (let agreed: Work[] = []; ;) {
    const leaving = [...getWork()];
    const gone = withoutOtherPlace(leaving);
    const hidden = [...holders].flatMap((holder) => [...holder.getHiddenWork(gone)]);
    const work = [...leaving, ...hidden];
    if (work.every((part) => agreed.includes(part))) return true;
    if (!(await mayLose(work, hidden))) return false;
    agreed = work;
  }
}

/** Settles when the last question has been answered and its answer carried out. */
let lastAnswer: Promise<unknown> = Promise.resolve();

/**
 * Replaces or removes the work that `getWork` gives. Asks first if a part of it is in no file and
 * nowhere else on the page. Gives false if the user wants to keep it; then nothing has happened.
 */
export async function replaceWork(getWork: WorkList, replace: () => unknown): Promise<boolean> {
  let isFree = false;
  let replaced: unknown;
  // One question at a time: after its answer the next one may not be needed any more.
  const answer = lastAnswer.then(async () => {
    isFree = await mayGo(getWork);
    if (isFree) replaced = replace();
  });
  lastAnswer = answer.catch(() => {});
  await answer;
  await replaced;
  return isFree;
}

/**
 * Leaves for another page, but asks first if work would be lost. `getAddress` is called after that.
 */
export async function askToLeaveFor(getAddress: () => Promise<string>): Promise<void> {
  await replaceWork(heldWork, async () => leaveFor(await getAddress()));
}

/** Runs a task. If the page is closed meanwhile, it asks first. */
export async function finishBeforeLeaving<Result>(task: () => Promise<Result>): Promise<Result> {
  window.addEventListener("beforeunload", askBeforeLeaving);
  tasksUnderWay++;
  try {
    return await task();
  } finally {
    tasksUnderWay--;
  }
}

/** Calls `save` and marks the work as saved. Changes made meanwhile count as unsaved. */
export async function saveWork<Result>(work: Work[], save: () => Promise<Result>): Promise<Result> {
  const written = work
    .filter((part) => part !== null)
    .map((part) => [part, revisionOf(part)] as const);
  const result = await finishBeforeLeaving(save);
  for (const [part, revision] of written) markAsSaved(part, revision);
  return result;
}
