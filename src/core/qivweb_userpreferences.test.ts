/*
 * Runs the preferences module as several independent pages that share nothing but their storage,
 * to show what one page's changes do to the others. Each page is a fresh import with its own
 * values, unsaved keys and load state, and it sees the others' work when it loads or when a save
 * merges the file. The storage is either a file in a temporary home folder or a Map behind a
 * replaced platform module, which has to be in place before a page is imported.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

/** Loads the module anew, as each page and program has its own. */
async function openPage() {
  // Without this, the second import would return the first page's instance, whose initialize()
  // does nothing once it has run.
  vi.resetModules();
  return import("./qivweb_userpreferences.js");
}

beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.doUnmock("#platform");
});

describe("the file in the home folder", () => {
  let home: string;
  let file: string;
  beforeEach(() => {
    home = fs.mkdtempSync(path.join(os.tmpdir(), "home-"));
    file = path.join(home, ".qivweb");
    // The module asks for the home folder again on every load and save, so the spy has to last for
    // the whole test.
    vi.spyOn(os, "homedir").mockReturnValue(home);
  });
  afterEach(() => fs.rmSync(home, { recursive: true }));

  const stored = () => JSON.parse(fs.readFileSync(file, "utf8"));

  test("is made with the defaults, and keeps what pages and people put into it", async () => {
    const first = await openPage();
    await first.initialize();
    const defaults = fs.readFileSync(file, "utf8");
    expect(defaults).toMatch(/^{\n {2}"orientationOnLoad": "None",\n/);
    expect(defaults).toMatch(/"enables3": false,\n {2}"qivformat": "QivWebUserPreferences"\n}$/);

    const second = await openPage();
    await second.initialize();
    // With a local file, nothing is awaited before the write, so the file has changed by the time
    // setItem returns.
    second.setItem("darkmode", false, true);
    second.setItem("__proto__", { internal: true }, true);
    // Not saved yet. The save in the next line writes it too, and takes darkmode from the file
    // because this page never set it.
    first.setItem("snapshotscale", 3);
    first.setItem("orientationOnLoad", "LPS", true);
    expect(stored()).toMatchObject({ darkmode: false, snapshotscale: 3, orientationOnLoad: "LPS" });

    const third = await openPage();
    await third.initialize();
    expect(await third.safeGetItem("darkmode")).toBe(false);
    expect(third.getItem("__proto__")).toEqual({ internal: true });
    // The entry above stays a plain key: its inner `internal: true` must not shine through as the
    // preference of that name.
    expect(third.getItem("internal")).toBe(false);
    expect(third.getItem("toString")).toBe(null);
  });

  // Matching is case-sensitive, so "ras" becomes "None". Only a real false hides the welcome, so 0
  // counts as true, and null leaves the default.
  test.each([
    [{ orientationOnLoad: "ras" }, { orientationOnLoad: "None" }],
    [{ orientationOnLoad: true }, { orientationOnLoad: "RAS" }],
    [{ orientationOnLoad: "Auto" }, { orientationOnLoad: "Auto" }],
    [{ showwelcome: 0 }, { showwelcome: true }],
    [
      { showwelcome: false, darkmode: null },
      { showwelcome: false, darkmode: true },
    ],
  ])("%j is taken as %j", async (written, taken) => {
    fs.writeFileSync(file, JSON.stringify({ qivformat: "QivWebUserPreferences", ...written }));
    const page = await openPage();
    await page.initialize();
    for (const [key, value] of Object.entries(taken)) expect(page.getItem(key)).toBe(value);
  });

  test("survives a slip of the pen and a moment when it can't be read", async () => {
    // A syntax error, a missing qivformat and a bare null all end the same way: the text goes to
    // the .bak file and the defaults replace it.
    for (const text of ['{ "internal": true, }', '{ "internal": true }', "null"]) {
      fs.writeFileSync(file, text);
      await (await openPage()).initialize();
      expect(stored().internal).toBe(false);
      expect(fs.readFileSync(`${file}.bak`, "utf8")).toBe(text);
    }
    const settings = '{ "qivformat": "QivWebUserPreferences", "internal": true }';
    fs.writeFileSync(file, settings);
    // A failed read differs from bad content: both loading and saving read first, so the error
    // stops them before they write.
    vi.spyOn(fs, "readFileSync").mockImplementation(() => {
      throw new Error("EIO");
    });
    const page = await openPage();
    await page.initialize();
    page.setItem("darkmode", false, true);
    vi.mocked(fs.readFileSync).mockRestore();
    expect(fs.readFileSync(file, "utf8")).toBe(settings);
  });
});

describe("the browser's store", () => {
  const entries = new Map<string, unknown>();
  const store = {
    getItems: vi.fn(async (keys: string[]) =>
      Object.fromEntries(keys.map((key) => [key, entries.get(key) ?? null])),
    ),
    setItems: async (record: object) => {
      for (const [key, value] of Object.entries(record)) entries.set(key, value);
    },
  };
  beforeEach(() => {
    entries.clear();
    vi.doMock("#platform", () => ({ platform: { local: null, preferences: store } }));
  });

  // The first page still holds darkmode false when it saves filesource. Only keys it set itself
  // are stored, so the second page's true survives.
  test("takes the defaults once, then only what a page changes", async () => {
    entries.set("darkmode", false);
    const first = await openPage();
    const second = await openPage();
    const waiting = first.safeGetItem("darkmode");
    await Promise.all([first.initialize(), second.initialize()]);
    expect(await waiting).toBe(false);
    expect(entries.get("snapshotscale")).toBe(2);
    expect(first.initialize()).toBe(first.loadedPromise);
    expect(store.getItems).toHaveBeenCalledTimes(2);

    second.setItem("darkmode", true, true);
    first.setItem("filesource", "server", true);
    await vi.waitFor(() => expect(entries.get("filesource")).toBe("server"));
    expect(entries.get("darkmode")).toBe(true);
  });

  test("may be missing", async () => {
    // An explicit null isn't replaced by the default parameter, so loading fails as it does
    // without a store.
    const page = await openPage();
    await expect(page.initialize(null)).rejects.toThrow("Bad Pref Database");
    expect(await page.safeGetItem("darkmode")).toBe(true);
    await expect(page.safeGetImageOrientationOnLoad()).rejects.toThrow("Bad Pref Database");
    page.setItem("darkmode", false, true);
    expect(page.getItem("darkmode")).toBe(false);
  });
});

test("orientations are taken as the user means them", async () => {
  const page = await openPage();
  page.setImageOrientationOnLoad("LAS");
  const asked = ["Auto", undefined, null, "RAS", true, "ras", "", false, 3];
  expect(asked.map((name) => page.sanitizeOrientationOnLoad(name))).toEqual([
    "LAS",
    "LAS",
    "LAS",
    "RAS",
    "RAS",
    "None",
    "None",
    "None",
    "None",
  ]);
  // "Auto" is resolved before it is stored, so the preference stays "LAS".
  page.setItem("orientationOnLoad", "Auto");
  expect(page.getImageOrientationOnLoad()).toBe("LAS");
  page.setImageOrientationOnLoad();
  expect(page.getImageOrientationOnLoad()).toBe("None");
});
