/*
 * Checks the markup of an object's history through `describeInDetail`, for escaping and for the
 * layout at each nesting depth.
 */
import { expect, test } from "vitest";
import { describeInDetail, type Comment } from "./commentmarkup.js";

function list(...comments: Comment[]): string {
  const [, items] = describeInDetail("Image", "", comments).split("</summary>");
  return items.replace(/^<OL>|<\/OL><\/details>$/g, "");
}

test("whatever a file says stays text", () => {
  const attack = `<img src=x onerror="alert('&')">`;
  const markup = describeInDetail(attack, attack, [
    attack,
    { [attack]: attack },
    { [attack]: { [attack]: [attack] }, a: { b: { [attack]: { [attack]: attack } }, c: 1 } },
  ]);
  // The tags that `describeInDetail` writes contain no quotes, so a bare quote here could only
  // come from the input.
  expect(markup).not.toMatch(/<img|["']/i);
  expect(markup).toContain("&lt;img src=x onerror=&quot;alert(&#39;&amp;&#39;)&quot;&gt;");
});

// A record with a single key puts the key in bold, one with several in italics. The 70 equals
// signs make two rules of 35. `more` lies one level below `params`, so its members share a line,
// and `[1,2]` loses its comma.
test.each<[Comment, string]>([
  ["plain", "<LI>plain</LI>"],
  [{ Operation: "smoothed\\nonce\ntwice" }, "<LI><B>Operation</B>: smoothed<BR>once<BR>twice</LI>"],
  [{ Log: `a${"=".repeat(70)}b` }, "<LI><B>Log</B>: a<HR><HR>b</LI>"],
  [{ Output: { sigma: 2 } }, "<LI>Output</LI><UL><LI><B>sigma</B>: 2</LI></UL>"],
  [{ a: 1, b: null }, "<LI><I>a</I>: 1</LI><LI><I>b</I>: null</LI>"],
  [
    { module: "m", params: { sigma: 2, more: { x: [1, 2], y: true } } },
    "<LI><I>module</I>: m</LI><LI><B>params</B></LI><UL><LI><I>sigma</I>: 2</LI>" +
      "<LI><I>more</I>: <I>x</I>: [1 2], <I>y</I>: true</LI></UL>",
  ],
  [{}, ""],
])("shows %j", (comment, markup) => {
  expect(list(comment)).toBe(markup);
});

test("an object without history is described in a line", () => {
  expect(describeInDetail("image", "a.nii dim=1", [])).toBe("<B>image</B>:<BR>a.nii dim=1");
});
