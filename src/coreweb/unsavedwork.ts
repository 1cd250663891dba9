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
  /** Small work tells its content as a text, so that nobody has to say when it changes. */
  getContent?(): string;
}

type Work = MadeObject | null;
type WorkList = () => Iterable<Work>;

/**
 * Names one content of a piece of work: equal revisions mean equal content. Small work has its content
 * itself, images a token that is new after each change.
 */
export type Revision = string | { readonly isByHand: boolean };

interface Holder {
  getWork: WorkList;
  getWorkBehind: (leaving: readonly Work[]) => Iterable<Work>;
}

/** The revision of an image as it came out of its file. */
const unchanged: Revision = { isByHand: false };
const revisions = new WeakMap<object, Revision>();
const savedRevisions = new WeakMap<object, Revision>();
const holders = new Set<Holder>();
let tasksUnderWay = 0;
let hasAgreedToLeave = false;

export function revisionOf(work: object): Revision {
  return (work as MadeObject).getContent?.() ?? revisions.get(work) ?? unchanged;
}

/** For those who undo a change of an image: it has the content of that revision again. */
export function returnToRevision(work: object, revision: Revision): void {
  revisions.set(work, revision);
}

/** For new results of a program, and for what a program has changed. */
export function markAsUnsaved(work: object): void {
  revisions.set(work, { isByHand: false });
}

/** For what people have changed by hand, which no program can make again. */
export function markAsEdited(work: object): void {
  revisions.set(work, { isByHand: true });
}

/** Whether its last change was made by hand, and is in no file. */
export function isHandwork(work: Work): boolean {
  if (!work || !isUnsaved(work)) return false;
  const revision = revisionOf(work);
  return typeof revision === "string" || revision.isByHand;
}

/** For work as it stands in a file; `revision` is the one that was written there. */
export function markAsSaved(work: object, revision = revisionOf(work)): void {
  savedRevisions.set(work, revision);
}

/** Work that has nothing new yet, for what people say or arrange rather than make as an object. */
export function startWork(filename: string, getContent: () => string): MadeObject {
  const work = { filename, getContent };
  markAsSaved(work);
  return work;
}

/** `copy` has the same content as `work`, and is as unsaved. */
export function copyMarks(work: object, copy: object): void {
  revisions.set(copy, revisionOf(work));
  savedRevisions.set(copy, savedRevisions.get(work) ?? unchanged);
}

/** Whether its content differs from what was saved last. */
export function isUnsaved(work: Work): boolean {
  if (work === null || work.isEmpty?.()) return false;
  return revisionOf(work) !== (savedRevisions.get(work) ?? unchanged);
}

/** Everything that is held on the page. */
function heldWork(): Work[] {
  return [...holders].flatMap(({ getWork }) => [...getWork()]);
}

function askBeforeLeaving(event: BeforeUnloadEvent): void {
  const isLost = !hasAgreedToLeave && heldWork().some(isUnsaved);
  // The user may stay after all.
  hasAgreedToLeave = false;
  if (tasksUnderWay > 0 || isLost) event.preventDefault();
}

/**
 * Makes work known to the page, which then asks before it closes or loses a part of it, until the
 * signal says that its holder has left the page. `getWorkBehind` names what goes together with work
 * that leaves the page, such as the history of an image.
 */
export function holdWork(
  getWork: WorkList,
  signal: AbortSignal,
  getWorkBehind: Holder["getWorkBehind"] = () => [],
): void {
  const holder = { getWork, getWorkBehind };
  holders.add(holder);
  window.addEventListener("beforeunload", askBeforeLeaving);
  signal.addEventListener("abort", () => holders.delete(holder));
}

/** Does not ask once more: the user has agreed to lose all work. */
export function leaveFor(address: string): void {
  hasAgreedToLeave = true;
  location.assign(address);
}

/** The parts of this work that would stand at no other place of the page. */
function withoutOtherPlace(work: Work[]): Work[] {
  const held = heldWork();
  const countIn = (list: Work[], part: Work) => list.filter((other) => other === part).length;
  return [...new Set(work)].filter((part) => countIn(held, part) <= countIn(work, part));
}

/** What would be lost if this work left its places: it is in no file, and at no other place. */
export function findLost(work: Work[]): MadeObject[] {
  return withoutOtherPlace(work).filter((part): part is MadeObject => isUnsaved(part));
}

/** The two halves of a sentence, without its full stop. */
export function describeLoss(lost: MadeObject[]): [names: string, loss: string] {
  const names = [...new Set(lost.map((part) => part.filename || "An image without a name"))];
  return [
    names.join(", "),
    `${names.length > 1 ? "have" : "has"} not been saved and would be lost`,
  ];
}

/**
 * Asks before work leaves its places on the page, if a part of it would be lost. `behind` is that part
 * of it which isn't on show. True means go on.
 */
async function mayLose(work: Work[], behind: Work[]): Promise<boolean> {
  const lost = findLost(work);
  if (lost.length === 0) return true;
  const [names, loss] = describeLoss(lost);
  const isHidden = lost.some((part) => behind.includes(part));
  const advice = isHidden ? "Undo or Redo brings back what is not on show." : "";
  return new Promise((resolve) => {
    let agreed = false;
    // The first button answers to a hasty Enter.
    showDialog({
      message: html`<strong>${names}</strong> ${loss}. ${advice}`,
      buttons: [
        { name: "Cancel" },
        { name: "Go on without saving", type: "danger", callback: () => (agreed = true) },
      ],
    }).on("hidden", () => resolve(agreed));
  });
}

/** Whether all work that `getWork` gives may go, also what has come while a question stood. */
async function mayGo(getWork: WorkList): Promise<boolean> {
  for (let agreed: Work[] = []; ;) {
    const leaving = [...getWork()];
    const gone = withoutOtherPlace(leaving);
    const behind = [...holders].flatMap((holder) => [...holder.getWorkBehind(gone)]);
    const work = [...leaving, ...behind];
    if (work.every((part) => agreed.includes(part))) return true;
    if (!(await mayLose(work, behind))) return false;
    agreed = work;
  }
}

/** Settles when the last question has been answered, and the answer followed. */
let lastAnswer: Promise<unknown> = Promise.resolve();

/**
 * Replaces or removes work, all of which `getWork` names. Asks first when a part of it is in no file
 * and at no other place of the page. False says that it was to stay, and that nothing has happened.
 */
export async function replaceWork(getWork: WorkList, replace: () => unknown): Promise<boolean> {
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

/** Asks first when work would be lost; `getAddress` then prepares the way. */
export async function askToLeaveFor(getAddress: () => Promise<string>): Promise<void> {
  await replaceWork(heldWork, async () => leaveFor(await getAddress()));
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

/** Saves work by `save`. Changes that come meanwhile are not in the file. */
export async function saveWork<Result>(work: Work[], save: () => Promise<Result>): Promise<Result> {
  const written = work
    .filter((part) => part !== null)
    .map((part) => [part, revisionOf(part)] as const);
  const result = await finishBeforeLeaving(save);
  for (const [part, revision] of written) markAsSaved(part, revision);
  return result;
}
