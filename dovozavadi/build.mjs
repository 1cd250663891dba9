import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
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

async function compile() {
  const { default: asc } = await import("assemblyscript/asc");
  const output = { binary: new Uint8Array() };
  const { error, stderr } = await asc.main(
    ["--config", "asconfig.json", "--baseDir", here, "--outFile", "library.wasm"],
    { writeFile: (_name, contents) => void (output.binary = contents) },
  );
  if (error) throw new Error(`${stderr}`);
  return output.binary;
}

/** A classic script that only defines the global through which pages and workers start. */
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

/** As "2019/03/20, 11:55:46". */
function dateText(date) {
  const [day, time] = date.toISOString().split("T");
  return `${day.replaceAll("-", "/")}, ${time.slice(0, 8)}`;
}

/**
 * Other builds may run at the same time, so each file appears whole or not at all. It is as old as
 * the sources that the build has read.
 */
function replaceFile(file, content, date) {
  const beside = `${file}.${process.pid}`;
  writeFileSync(beside, content);
  utimesSync(beside, date, date);
  renameSync(beside, file);
}

/** Compiles the library and writes it with its pack scripts, unless they are up to date. */
async function build(folder) {
  const library = join(folder, "dovozavadi.wasm");
  const scripts = Object.keys(packs).map((name) => join(folder, `${name}.js`));
  if (isCurrent([library, ...scripts])) return;
  const date = new Date();
  const binary = await compile();
  mkdirSync(folder, { recursive: true });
  replaceFile(library, binary, date);
  for (const [name, plugin] of Object.entries(packs)) {
    const script = await packScript(binary, dateText(date), plugin);
    replaceFile(join(folder, `${name}.js`), script, date);
  }
}

await build(resolve(process.argv[2] ?? join(here, "../build/wasm")));
