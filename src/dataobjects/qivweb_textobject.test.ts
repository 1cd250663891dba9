/*
 * Writes a text to files and reads it back, then checks which differences count when two texts are
 * compared. The file's extension decides whether the bare text or a JSON document is stored.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { QivWebTextObject } from "./qivweb_textobject.js";

test("a text comes back from a plain file and, with its comments, from a document", async () => {
  const folder = await mkdtemp(join(tmpdir(), "text-"));
  try {
    const text = new QivWebTextObject(" größer als 50 %\n");
    text.addComment({ ModuleOutput: "made" });
    for (const name of ["a.txt", "a.qivtxt", "a.TXT"]) {
      const file = join(folder, name);
      await text.save(file);
      const copy = new QivWebTextObject();
      await copy.load(file);
      expect([copy.getText(), copy.getFilename()]).toEqual([text.getText(), file]);
      // Only the lower-case .txt loses the comment, as it holds nothing but the text. The ending
      // .TXT does not count as plain and gets a document.
      expect(copy.getCommentList()).toHaveLength(name === "a.txt" ? 0 : 1);
    }
    expect(await readFile(join(folder, "a.txt"), "utf8")).toBe(text.getText());
  } finally {
    await rm(folder, { recursive: true });
  }
});

test("texts compare without the white space at their ends", () => {
  const text = new QivWebTextObject("a b");
  expect(text.compareWithOther(new QivWebTextObject(" a b\n"))).toEqual({ testresult: true });
  // White space inside the text still counts.
  expect(text.compareWithOther(new QivWebTextObject("a  b"))).toEqual({ testresult: false });
});
