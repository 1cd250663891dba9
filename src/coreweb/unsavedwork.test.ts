/*
 * Checks when the page asks before work is lost. Each test registers work with `holdWork`, marks
 * it, then either fires `beforeunload` or calls `replaceWork`, whose dialog is replaced by one
 * that takes its reply from `answers`. Holders live in the module and outlast a test, so each test
 * aborts its own at the end; otherwise its work would count in later ones.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { LandmarkSet } from "../dataobjects/qiv_landmarks.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { QivWebLinearTransformation } from "../dataobjects/qivweb_lineartransformation.js";
import { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
import type { DialogOptions, ModalDialog } from "./toolkit/modals.js";
import * as unsavedwork from "./unsavedwork.js";

const { holdWork, isUnsaved, markAsEdited, markAsSaved, markAsUnsaved, replaceWork } = unsavedwork;

/** The user's answer to each question, in order, and what happens while the question is open. */
let answers: { button: number; meanwhile?: () => void }[] = [];

// With no answer left, `shift` gives undefined and the destructuring throws. A question that a
// test doesn't expect therefore makes `replaceWork` reject instead of passing unnoticed.
vi.mock("./toolkit/modals.js", () => ({
  showDialog({ buttons }: DialogOptions): Pick<ModalDialog, "on"> {
    const { button, meanwhile } = answers.shift()!;
    meanwhile?.();
    buttons[button].callback?.();
    // Reports the dialog as closed at once. The button's callback must have run before this, since
    // the "hidden" handler resolves with whatever was agreed by then.
    return { on: (_event, callback) => void callback() };
  },
}));

/**
 * The numbers are indexes into the dialog's buttons: 0 is Cancel, which has no callback, and 1 is
 * the one that agrees to the loss.
 */
const [stay, goOn] = [0, 1].map((button) => ({ button }));

beforeEach(() => {
  // A new target for each test drops the `beforeunload` listeners of the test before; `holdWork`
  // adds its listener again.
  vi.stubGlobal("window", new EventTarget());
  answers = [];
});

const landmarks = new LandmarkSet();
// Without a point the set would count as empty, and so never as unsaved.
landmarks.addpoint([1, 2, 3]);

/** Whether the page would ask before closing now. */
function asksBeforeClosing(): boolean {
  // `dispatchEvent` gives false once a listener has called `preventDefault`, which only works on a
  // cancelable event.
  return !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
}

test.each<[string, object & { filename: string }, (work: object) => void]>([
  ["an image that a module has made", new QivWebImage(), markAsUnsaved],
  ["a painted objectmap", new QivWebImage(), markAsEdited],
  ["a set of landmarks", landmarks, markAsUnsaved],
  ["a matrix", new QivWebMatrix(), markAsUnsaved],
  ["a transformation", new QivWebLinearTransformation(), markAsUnsaved],
])("%s goes only with a word", async (_kind, work, make) => {
  let place: typeof work | null = work;
  const holder = new AbortController();
  holdWork(() => [place], holder.signal);
  const replace = vi.fn(() => (place = null));
  const pass = () => replaceWork(() => [place], replace);

  make(work);
  expect(asksBeforeClosing()).toBe(true);
  answers = [stay];
  expect(await pass()).toBe(false);
  expect(replace).not.toHaveBeenCalled();

  // Nothing is lost while the work also stands at another place of the page.
  const otherHolder = new AbortController();
  // The work is now held twice but leaves only one place, so `withoutOtherPlace` drops it (2 > 1)
  // and no answer is needed.
  holdWork(() => [work], otherHolder.signal);
  expect(await pass()).toBe(true);
  otherHolder.abort();
  // The successful pass has set `place` to null, so the work must be put back before the next
  // question.
  place = work;

  answers = [goOn];
  expect(await pass()).toBe(true);
  place = work;
  markAsSaved(work);
  expect(await pass()).toBe(true);
  expect(asksBeforeClosing()).toBe(false);
  holder.abort();
});

test("an emptied set goes without a word", async () => {
  const set = new LandmarkSet();
  const holder = new AbortController();
  holdWork(() => [set], holder.signal);
  markAsUnsaved(set);
  expect(asksBeforeClosing()).toBe(false);
  expect(await replaceWork(() => [set], vi.fn())).toBe(true);
  holder.abort();
});

test("work is unsaved while its content differs from what was saved last", async () => {
  const { markAsIrreplaceable, returnToRevision, revisionOf, saveWork } = unsavedwork;
  const image = new QivWebImage();
  const loaded = revisionOf(image);
  markAsEdited(image);
  const painted = revisionOf(image);
  returnToRevision(image, loaded);
  expect(isUnsaved(image)).toBe(false);
  returnToRevision(image, painted);
  // The painted regions are the same after the image beneath them has changed.
  markAsIrreplaceable(image);
  expect(revisionOf(image)).toBe(painted);
  // Strokes that are painted while the file is being written aren't in it.
  await saveWork([image], async () => markAsEdited(image));
  expect(isUnsaved(image)).toBe(true);
  returnToRevision(image, painted);
  expect(isUnsaved(image)).toBe(false);
  const failed = saveWork([image], async () => Promise.reject(new Error("The disk is full.")));
  await expect(failed).rejects.toThrow("The disk is full.");

  // The content itself is the revision here: "a" is saved, "a,b" differs, and after `pop` it is
  // "a" again, without any call that marks a change.
  const list = { filename: "list.study", files: ["a"], getContent: () => list.files.join() };
  expect(isUnsaved(list)).toBe(true);
  markAsSaved(list);
  list.files.push("b");
  expect(isUnsaved(list)).toBe(true);
  list.files.pop();
  expect(isUnsaved(list)).toBe(false);
});

test("what goes together with an image is asked about as well", async () => {
  const [scan, painted] = [new QivWebImage(), new QivWebImage()];
  const history = [painted];
  const holder = new AbortController();
  holdWork(() => [scan], holder.signal);
  holdWork(
    () => history,
    holder.signal,
    (leaving) => (leaving.includes(scan) ? history : []),
  );
  markAsEdited(painted);
  expect(asksBeforeClosing()).toBe(true);
  answers = [stay];
  // Only `painted` is unsaved. It joins the question because its holder names it as hidden work
  // whenever `scan` leaves.
  expect(await replaceWork(() => [scan], expect.unreachable)).toBe(false);
  expect(await replaceWork(() => [], vi.fn())).toBe(true);
  holder.abort();
});

test("the page asks again when the browser brings it back", () => {
  vi.stubGlobal("location", { assign: vi.fn() });
  const image = new QivWebImage();
  const holder = new AbortController();
  holdWork(() => [image], holder.signal);
  markAsUnsaved(image);
  unsavedwork.leaveFor("viewer.html");
  // This first event uses up the agreement from `leaveFor`, so the next one asks again.
  expect(asksBeforeClosing()).toBe(false);
  window.dispatchEvent(new Event("pagehide"));
  expect(asksBeforeClosing()).toBe(true);
  holder.abort();
});

test("what came while the question stood is asked about as well", async () => {
  const [scan, mask] = [new QivWebImage(), new QivWebImage()];
  const places = [scan];
  const holder = new AbortController();
  holdWork(() => places, holder.signal);
  markAsUnsaved(scan);
  markAsUnsaved(mask);
  const meanwhile = () => void places.push(mask);
  // The first round agrees to `scan` alone. The second finds `mask` too, asks about both and is
  // refused, which uses up both answers.
  answers = [{ ...goOn, meanwhile }, stay];
  expect(await replaceWork(() => places, expect.unreachable)).toBe(false);
  expect(answers).toEqual([]);
  holder.abort();
});

test("of two at once the second one asks about what is left", async () => {
  const [scan, mask] = [new QivWebImage(), new QivWebImage()];
  let places = [scan, mask];
  const holder = new AbortController();
  holdWork(() => places, holder.signal);
  markAsUnsaved(scan);
  const load = () => replaceWork(() => places, () => (places = [mask])); // prettier-ignore
  answers = [goOn];
  // One answer is enough for two calls: the second reads `places` only after the first has
  // replaced them, and `mask` isn't unsaved yet.
  expect(await Promise.all([load(), load()])).toEqual([true, true]);

  markAsUnsaved(mask);
  answers = [stay, goOn];
  // A refusal leaves `mask` in place and doesn't block the queue, so the second call asks again.
  expect(await Promise.all([load(), load()])).toEqual([false, true]);
  holder.abort();
});
