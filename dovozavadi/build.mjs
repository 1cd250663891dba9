import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout } from "node:timers/promises";
import { gzipSync } from "node:zlib";

const here = import.meta.dirname;

/** The pack scripts, and whether each offers the plug-in's entries. */
const packs = { dovozavadi_wasm: true, dovozavadi_nongpl_wasm: false };

function newestSource() {
  const sources = readdirSync(join(here, "assembly"), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  const others = ["asconfig.json", "build.mjs", "loader.ts"].map((name) => join(here, name));
  return Math.max(...[...sources, ...others].map((file) => statSync(file).mtimeMs));
}

function isCurrent(files) {
  const ages = files.map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0);
  return Math.min(...ages) > newestSource();
}

/** Compiles the library. All exports of the files in `entries/` can be called from outside. */
async function compile() {
  const { default: asc } = await import("assemblyscript/asc");
  const output = { binary: new Uint8Array() };
  const families = readdirSync(join(here, "assembly/entries"));
  const { error, stderr } = await asc.main(
    [
      ...families.map((name) => `assembly/entries/${name}`),
      ...["--config", "asconfig.json", "--baseDir", here, "--outFile", "library.wasm"],
    ],
    { writeFile: (_name, contents) => void (output.binary = contents) },
  );
  if (error) throw new Error(`${stderr}`);
  return output.binary;
}

/**
 * Makes a classic script that only defines a global. Pages and workers start the library through
 * it.
 */
async function packScript(binary, date, plugin) {
  const { default: typescript } = await import("typescript");
  const { outputText: loader } = typescript.transpileModule(
    readFileSync(join(here, "loader.ts"), "utf8"),
    { compilerOptions: { target: "ES2022", module: "ESNext", removeComments: true } },
  );
  const fields = {
    binary: gzipSync(binary, { level: 9 }).toString("base64"),
    date,
    filename: "dovozavadi.wasm",
  };
  return `(() => {
${loader.replaceAll(/^export /gm, "")}
globalThis.qivarawasmpack = {
  ...${JSON.stringify(fields)},
  initialize: (done, filename, bytes) => initialize(done, filename, bytes, ${plugin}),
};
})();
`;
}

/** A date such as "2019/03/20, 11:55:46". */
function dateText(date) {
  const [day, time] = date.toISOString().split("T");
  return `${day.replaceAll("-", "/")}, ${time.slice(0, 8)}`;
}

/**
 * Replaces a file in one step, so that nobody reads half of it. Its date is that of the sources
 * from which it was built.
 */
function replaceFile(file, content, date) {
  const beside = `${file}.${process.pid}`;
  writeFileSync(beside, content);
  utimesSync(beside, date, date);
  renameSync(beside, file);
}

function isRunning(pid) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** The process that is building; 0 when it has just finished or has not yet written its number. */
function getOwner(lock) {
  try {
    return Number(readFileSync(lock, "utf8"));
  } catch {
    return 0;
  }
}

/** Whether this process may build now. Removes a lock whose owner has died. */
function takeLock(lock) {
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch {
    const owner = getOwner(lock);
    if (owner && !isRunning(owner)) rmSync(lock, { force: true });
    return false;
  }
}

/** Compiles the library and writes it with its pack scripts. */
async function build(folder, library) {
  const date = new Date();
  const binary = await compile();
  for (const [name, plugin] of Object.entries(packs)) {
    const script = await packScript(binary, dateText(date), plugin);
    replaceFile(join(folder, `${name}.js`), script, date);
  }
  replaceFile(library, binary, date);
}

const folder = resolve(process.argv[2] ?? join(here, "../build/wasm"));
const library = join(folder, "dovozavadi.wasm");
const products = [library, ...Object.keys(packs).map((name) => join(folder, `${name}.js`))];
if (!isCurrent(products)) {
  mkdirSync(folder, { recursive: true });
  // Several tests may ask at once: one builds, the others wait and find all up to date.
  const lock = join(folder, "building");
  while (!takeLock(lock)) await setTimeout(200);
  try {
    if (!isCurrent(products)) await build(folder, library);
  } finally {
    // Another process may have found the same dead owner and taken the lock from this one.
    rmSync(lock, { force: true });
  }
}
