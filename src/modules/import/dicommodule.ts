import { platform } from "#platform";
import { executeCommandAndLog, type Command } from "../../core/qiv_commandlineutils.js";
import * as filesystemutils from "../../core/qiv_filesystemutils.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { LocalMachine } from "../../core/platform/types.js";
import { filenameUnixToWindows } from "../../core/qiv_util.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import {
  BidsModule,
  conversionDescription,
  getInputFolderParam,
  getOutputFolderParam,
} from "./qiv_bidsmodule.js";
import { addEnding, writeInTurn } from "./newfiles.js";

/** Path of the converter for each operating system, inside the folder of the converters. */
const converters: Record<string, string> = {
  win32: "windows/dcm2niix.exe",
  darwin: "mac/dcm2niix",
  linux: "linux/dcm2niix",
};

const converterFolder = "dcm2nii_binaries";

function machine(): LocalMachine {
  if (platform.local) return platform.local;
  throw new Error("DICOM files can only be converted where the disk can be reached.");
}

/** Whether the operating system knows an installed program of this name. */
function isInstalled({ child_process }: LocalMachine, name: string): boolean {
  return !child_process.spawnSync(name, ["-h"]).error;
}

/** A file name as an argument that the converter can't mistake for an option. */
function asArgument(name: string): string {
  return name.startsWith("-") ? `./${name}` : name;
}

/** The files in a folder, each with the time when it was written. */
async function listFiles({ fs, path }: LocalMachine, folder: string): Promise<Map<string, number>> {
  const names = await fs.promises.readdir(folder);
  const stats = await Promise.all(names.map((name) => fs.promises.lstat(path.join(folder, name))));
  return new Map(names.map((name, i) => [name, stats[i].mtimeMs]));
}

/** Number of DICOM files that the converter has found and converted, by its log so far. */
function countFiles(log: string): { found: number; converted: number } {
  const found = Number(/Found (\d+) DICOM/.exec(log)?.[1] ?? 0);
  const counts = [...log.matchAll(/^Convert (\d+) DICOM/gm)].map(([, count]) => Number(count));
  return { found, converted: counts.reduce((sum, count) => sum + count, 0) };
}

const mostReasons = 3;

/** The converter's reasons why files could not be read, without its many other warnings. */
function findReasons(log: string): string {
  const complaint =
    /^(?:Error: (?!Converted)|Warning: (?=Unsupported|File not large enough))(.*)$/gm;
  const reasons = new Set([...log.matchAll(complaint)].map(([, reason]) => reason));
  return [...reasons].slice(0, mostReasons).join(". ");
}

/**
 * Says which part of the files a conversion has left out, by the converter's whole log; empty when
 * it took everything. The exit code doesn't tell: series in an unknown packing are left out without
 * an error.
 */
export function describeRest(log: string): string {
  const { found, converted } = countFiles(log);
  if (converted >= found) return "";
  const reasons = findReasons(log) || "The others hold no image that the converter can read";
  return `Only ${converted} of ${found} DICOM files became images. ${reasons}.`;
}

/** Converts a folder of DICOM files to images, by the program dcm2niix. */
export class DicomModule extends BaseModule {
  override name = "Dicom Conversion";
  /** Only the page can reach the disk and start programs. */
  override useworker = false;
  /**
   * Message for the user about files that the last run has left out; empty when it took everything.
   */
  rest = "";
  /** Folder that holds the images until they are sorted; empty when there is none. */
  private temporaryFolder = "";

  override createDescription(): ModuleDescription {
    return {
      ...conversionDescription,
      params: [
        getInputFolderParam(),
        getOutputFolderParam(),
        {
          name: "Convert to BIDS",
          description:
            "Whether or not to format the DCM2NII converted files to BIDS. Optional, defaults to true",
          priority: 1,
          advanced: true,
          gui: "check",
          varname: "convertbids",
          type: "boolean",
          required: false,
          default: true,
        },
        baseutils.getDebugParam(),
      ],
    };
  }

  /** The converter for this operating system; false when there is none. */
  async getdcm2niibinary(): Promise<string | false> {
    const local = machine();
    const { fs, os, path } = local;
    const system = os.platform();
    if (!Object.hasOwn(converters, system)) {
      console.log("Cannot process dcm2nii for unknown architecture", system, "returned by os.platform"); // prettier-ignore
      return false;
    }
    const program = converters[system];
    // Look in no other folder: somebody else may have put a program of this name there.
    const own = path.join(platform.programFolder!, converterFolder, program);
    if (fs.existsSync(own)) {
      const { size } = await fs.promises.stat(own);
      console.log(`....\n.... dcm2niix binary found=${own} size=${size / 1024}Kb`);
      return own;
    }
    if (system === "linux" && isInstalled(local, "dcm2niix")) return "dcm2niix";
    throw new Error(`The program that converts DICOM files is missing: ${own}`);
  }

  /** Returns the folder with the images. */
  override async directInvokeAlgorithm(vals: ParameterValues): Promise<string> {
    console.log(`oooo invoking: dicommodule with vals ${JSON.stringify(vals)}`);
    const local = machine();
    const isOnWindows = local.path.sep === "\\";
    const [input, output] = [vals.inputDirectory, vals.outputDirectory].map((name) =>
      isOnWindows ? filenameUnixToWindows(String(name)) : String(name),
    );
    if (!input || !output) throw new Error("No input or output directory specified.");
    if (!filesystemutils.validateFilename(input)) throw new Error(`Bad Input directory ${input}`);
    // Files are copied by pairs of names with "&&" between them.
    if (output.includes("&&"))
      throw new Error(`Bad output directory ${output}. Its name can't hold "&&".`);
    if (!filesystemutils.validateFilename(output))
      throw new Error(`Bad output directory ${output}`);
    const isFolder = await local.fs.promises.stat(input).then(
      (stats) => stats.isDirectory(),
      () => false,
    );
    if (!isFolder) throw new Error(`There is no directory ${input}`);
    await genericio.makeDirectory(output).catch((cause) => {
      throw new Error(`Failed to create output directory ${output}`, { cause });
    });

    if (!this.parseBoolean(vals.convertbids)) {
      await this.convert(input, output);
      console.log(".... all done (no bids), returning output path = ", output);
      return output;
    }
    await removeAbandonedFolders(local);
    const temporary = await makeTemporaryFolder(local);
    this.temporaryFolder = temporary;
    try {
      await this.convert(input, temporary);
      const result = await new BidsModule().directInvokeAlgorithm({
        inputDirectory: temporary,
        outputDirectory: output,
        scansName: local.path.basename(input),
      });
      console.log(".... all done (bids), returning output path = ", output);
      return result;
    } finally {
      this.removeTemporaryFolder();
    }
  }

  /** Removes the folder before it returns, since a page that closes waits for nothing. */
  removeTemporaryFolder(): void {
    if (!this.temporaryFolder) return;
    console.log(".... removing temporary directory = ", this.temporaryFolder);
    machine().fs.rmSync(this.temporaryFolder, { recursive: true, force: true, maxRetries: 3 });
    this.temporaryFolder = "";
  }

  private async convert(input: string, target: string): Promise<void> {
    const local = machine();
    const program = await this.getdcm2niibinary();
    if (!program) {
      const system = local.os.platform();
      throw new Error(`Cannot process dcm2nii for unknown architecture ${system} returned by os.platform`); // prettier-ignore
    }
    const command: Command = [
      program,
      ...["-z", "y", "-o", asArgument(target), "-ba", "y", "-c", "qivweb"],
      asArgument(input),
    ];
    console.log(".... executing :", command.join(" "), "\n....");
    const before = await listFiles(local, target);
    let said = "";
    const log = await executeCommandAndLog(command, local.path.resolve(), (text) => {
      said += text;
      const { found, converted } = countFiles(said);
      this.onProgress?.(found && converted / found);
    });
    if (platform.environment === "desktop") console.log(log);
    const after = await listFiles(local, target);
    const added = [...after].filter(([name, time]) => before.get(name) !== time);
    const names = added.map(([name]) => name);
    // The exit code is also not 0 when some files were converted and others were no images.
    const [words, code] = log.split("\n exit code =");
    if (code !== "0" && !names.some((name) => name.endsWith(".nii.gz"))) {
      const reason = findReasons(words) || words.trim().split("\n").at(-1) || `code ${code}`;
      throw new Error(`The DICOM files could not be converted: ${reason}`);
    }
    this.rest = describeRest(log);
    if (this.rest) console.log("----", this.rest);
    await separateNames(local, target, names);
  }
}

/**
 * Renames files with "&&" in their names: moves and copies take two names with "&&" between them.
 */
async function separateNames(
  { fs, path }: LocalMachine,
  folder: string,
  names: string[],
): Promise<void> {
  const joined = names.filter((name) => name.includes("&&"));
  const separate = (name: string, ending: string) =>
    path.join(folder, addEnding(name.replace(/&{2,}/g, "_"), ending));
  await writeInTurn(async (findEnding) => {
    const ending = await findEnding((each) => joined.map((name) => separate(name, each)));
    for (const name of joined) {
      await fs.promises.rename(path.join(folder, name), separate(name, ending));
    }
  });
}

const day = 24 * 3600 * 1000;

/** Removes the folders of runs that never ended. No conversion takes a whole day. */
async function removeAbandonedFolders({ fs, path, os, removetree }: LocalMachine): Promise<void> {
  for (const name of await fs.promises.readdir(os.tmpdir())) {
    const start = Number(/^dicom_(\d{13})$/.exec(name)?.[1]);
    // Folders of other users can't be removed.
    if (start < Date.now() - day) await removetree(path.join(os.tmpdir(), name)).catch(() => {});
  }
}

/** Makes a folder that only this user can open, since scans carry patients' names. */
async function makeTemporaryFolder({ fs, path, os }: LocalMachine): Promise<string> {
  for (let number = Date.now(); ; number++) {
    const folder = path.join(os.tmpdir(), `dicom_${number}`);
    try {
      await fs.promises.mkdir(folder, { mode: 0o700 });
      return folder;
    } catch (cause) {
      if ((cause as NodeJS.ErrnoException).code === "EEXIST") continue;
      throw new Error(`Failed to create temporary directory ${folder}`, { cause });
    }
  }
}
