/*
 * Looks up the module of each entry in the four menus. Null or an unexpected error makes an entry
 * unknown; the error for a module outside this version doesn't.
 */
import { expect, it } from "vitest";
import { getModule } from "../../modules/moduleindex.js";
import { imageProcessing, internal, registration, segmentation } from "./modulemenus.js";

it("names modules that exist, or will: others would stay out of the menus unnoticed", () => {
  const entries = [...imageProcessing, ...segmentation, ...registration, ...internal];
  const unknown = entries.filter(({ module }) => {
    try {
      return getModule(module) === null;
    } catch (error) {
      return !/is not part of this version/.test(String(error));
    }
  });
  expect(unknown).toEqual([]);
});
