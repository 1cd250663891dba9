import { expect, it } from "vitest";
import { describeVersion, isPreRelease } from "./version.js";
import { createWindowFeatures } from "./windowfeatures.js";

it.each([
  ["1.1.0a9", true, "Version:  1.1.0a9 (2019/03/20, 12:03:59)"],
  ["1.1.0", false, "Version:  1.1.0 (2019/03/20)"],
])("tells early builds from releases: %s", (version, isEarly, text) => {
  const build = { version, date: "2019/03/20", time: "12:03:59", absolutetime: 0, hash: "" };
  expect(isPreRelease(build)).toBe(isEarly);
  expect(describeVersion(build)).toBe(text);
});

it("gives the windows of installed applications their sizes", () => {
  expect(createWindowFeatures({ width: "800", height: "600" }, 2)).toBe("height=1200,width=1600");
  expect(createWindowFeatures({}, 2)).toBe("height=1250,width=1400");
});
