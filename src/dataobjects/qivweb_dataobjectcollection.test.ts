/*
 * Checks that a collection survives being saved and loaded, and pins down what happens with
 * damaged, foreign or misplaced content. The tests share one temporary folder, made before the
 * first test and removed after the last. Those that need a filled collection build a new one with
 * sample(), so changes in one test don't reach the next.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { JsonValue } from "../core/types.js";
import { QivWebDataObjectCollection } from "./qivweb_dataobjectcollection.js";
import { QivWebImage } from "./qivweb_image.js";
import { QivWebLinearTransformation } from "./qivweb_lineartransformation.js";
import { QivWebMatrix } from "./qivweb_matrix.js";
import { QivWebTextObject } from "./qivweb_textobject.js";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "collection-"));
});
afterAll(() => rm(folder, { recursive: true }));

/**
 * Items 0 to 3 are an image, a matrix, a linear transformation and a nested collection. The tests
 * address them by these places.
 */
function sample(): QivWebDataObjectCollection {
  const image = new QivWebImage();
  image.createImage({ dimensions: [3, 2, 2] });
  image.getImageData()!.set([1, 2, 3]);
  const inner = new QivWebDataObjectCollection();
  inner.addItem(new QivWebTextObject("deep"));
  const collection = new QivWebDataObjectCollection();
  collection.addComment({ ModuleOutput: "made" });
  collection.addItem(image, "input");
  collection.addItem(new QivWebMatrix("matrix", [[1, 2]]), { frame: 3 });
  // JSON.parse makes __proto__ an ordinary own key. An object literal would take it for the
  // prototype and lose it.
  collection.addItem(new QivWebLinearTransformation(), JSON.parse('{"__proto__":1}') as JsonValue);
  collection.addItem(inner);
  return collection;
}

test("objects of every kind come back from one file", async () => {
  const collection = sample();
  const file = join(folder, "all.jsondb");
  await collection.save(file);
  const copy = (await QivWebDataObjectCollection.loadObject(
    file,
    "collection",
  )) as QivWebDataObjectCollection;
  expect(copy.getItems().map(({ data }) => data?.getObjectType())).toEqual([
    "image",
    "matrix",
    "transform",
    "collection",
  ]);
  expect(copy.computeHash()).toBe(collection.computeHash());
  // The text shows __proto__ only if it is still an own key. The last {} is the default metadata
  // of addItem.
  expect(JSON.stringify(copy.getItems().map(({ metadata }) => metadata))).toBe(
    '["input",{"frame":3},{"__proto__":1},{}]',
  );
  expect(copy.getCommentList()).toEqual(collection.getCommentList());
  // load() sets the file name after parsing, so the path that was read replaces the name in the
  // document.
  expect([copy.getFilename(), copy.compareWithOther(collection).testresult]).toEqual([file, true]);
});

test("a file doesn't say in which folders the results of its objects are written", async () => {
  const collection = sample();
  // One name for each item: an absolute path, a Windows path, a relative path and a file directly
  // under the root.
  const names = [
    "/home/other/.ssh/a.nii.gz",
    "C:\\Windows\\b.qivmatr",
    "../../c.matr",
    "/d.jsondb",
  ];
  names.forEach((name, i) => collection.getItemData(i)!.setFilename(name));
  // The text object inside the nested collection shows that folders are removed at every depth.
  const inner = (owner: QivWebDataObjectCollection) =>
    (owner.getItemData(3) as QivWebDataObjectCollection).getItemData(0)!;
  inner(collection).setFilename("/etc/e.txt");
  const file = join(folder, "named.jsondb");
  await collection.save(file);
  const copy = new QivWebDataObjectCollection();
  await copy.load(file);
  const found = [...copy.getItems().map(({ data }) => data), inner(copy)];
  expect(found.map((object) => object!.getFilename())).toEqual([
    "a.nii.gz",
    "b.qivmatr",
    "c.matr",
    "d.jsondb",
    "e.txt",
  ]);
});

test("a document is read as far as it can be", () => {
  const collection = sample();
  const record = collection.serializeToDictionary();
  const entries = record.itemlist as object[];
  const copy = new QivWebDataObjectCollection();
  // The first entry has no format name and the second is no object, so both give null data. The
  // third is intact. With numitems 3, the fourth entry is cut off.
  const damaged = [{ type: "image", data: "{}", metadata: 1 }, null, entries[1]];
  copy.parseFromDictionary({ ...record, itemlist: [...damaged, entries[0]], numitems: 3 });
  expect(copy.getItems().map(({ data }) => data?.getObjectType())).toEqual([
    undefined,
    undefined,
    "matrix",
  ]);
  // A pair without data counts as a mismatch, even when a collection is compared with itself.
  expect(copy.compareWithOther(copy).testresult).toBe(false);
  // The count is checked before the list is replaced, so the three items from above are still
  // there afterwards.
  expect(() => copy.parseFromDictionary({ ...record, numitems: 9 })).toThrow(
    "4 items instead of 9",
  );
  expect(copy.getNumberOfItems()).toBe(3);
});

test("a file of another kind is refused by name", async () => {
  // The type anytransform is loaded as a transformation because it contains "transform". Image,
  // with a capital, is unknown and falls back to an image.
  for (const [type, content] of [
    ["collection", "{}"],
    ["text", '{"qivformat":"QivMatrix"}'],
    ["vector", "no json"],
    ["anytransform", "{}"],
    ["Image", "{}"],
  ]) {
    const file = join(folder, `${type}.json`);
    await writeFile(file, content);
    await expect(QivWebDataObjectCollection.loadObject(file, type), type).rejects.toThrow(file);
  }
  // parseObject has no such fallback: an unknown type gives null.
  expect(QivWebDataObjectCollection.parseObject("{}", "Image")).toBeNull();
});

test("items are changed by their place", () => {
  const collection = sample();
  const text = new QivWebTextObject("new");
  collection.setItem(9, text);
  collection.setItem(1, text, "note");
  // Place 9 doesn't exist, so the first setItem changed nothing. Removing item 0 moves the
  // replaced item from place 1 to 0 and leaves places 0 to 2.
  expect([collection.removeItem(-1), collection.removeItem(4), collection.removeItem(0)]).toEqual([
    false,
    false,
    true,
  ]);
  expect([collection.getItemData(0), collection.getItemMetaData(0)]).toEqual([text, "note"]);
  expect([collection.getNumberOfItems(), collection.getItem(3)]).toEqual([3, null]);
});
