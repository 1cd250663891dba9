/*
 * Scales an image of one voxel with parameters given as raw JSON text, which shows how the library
 * reads them: it takes a number in several forms, falls back to its default for other values, and
 * refuses text that is not well formed.
 */
import { beforeAll, expect, it } from "vitest";
import type { LoadedLibrary } from "../loader.js";
import { callForNumber, call, startLibrary } from "./library.js";

let library: LoadedLibrary;
beforeAll(async () => void (library = await startLibrary()));

const image = { data: Float32Array.of(3), dimensions: [1, 1, 1] };

// The voxel holds 3, so 6 means that the scale of 2 was read, and 3 that the default of 1 was
// used.
it.each([
  ["a number", '{"scale": 2}', 6],
  ["a number as text", '{"scale":"2"}', 6],
  ["one number in a list", '{"scale":[2]}', 6],
  [
    "what it doesn't know before it",
    '{"a":{"b":[{}],"c":"}"},"d":[[1,2],[3]],"e":"\\"}","scale":2}',
    6,
  ],
  ["null", '{"scale":null}', 3],
  ["a record", '{"scale":{"0":2}}', 3],
  ["an empty list", '{"scale":[]}', 3],
  ["another kind", '{"scale":"twice"}', 3],
])("takes a parameter from %s, or its default", (_name, parameters, expected) => {
  expect([...call(library, "shiftScaleImageWASM", image, parameters, 0).data]).toEqual([expected]);
});

it.each(["{", '{"a":{"b":1}', '{"a":[1,"scale":2}', '{"scale":"2}', "scale=2"])(
  "refuses %s",
  (parameters) => {
    expect(callForNumber(library, "shiftScaleImageWASM", image, parameters, 0)).toBe(0);
  },
);
