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

/** For each operating system the converter's place in the folder of the converters. */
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

/** Whether a program was installed with the operating system, which then finds it by its name. */
function isInstalled({ child_process }: LocalMachine, name: string): boolean {
  return !child_process.spawnSync(name, ["-h"]).error;
}

/** A name that begins like an option of the converter becomes one that doesn't. */
function asArgument(name: string): string {
  return name.startsWith("-") ? `./${name}` : name;
}

/** The images in a folder and when they were written. */
async function listImages({ fs, path }: LocalMachine, folder: string): Promise<Set<string>> {
  const names = await fs.promises.readdir(folder);
  const images = names.filter((name) => name.endsWith(".nii.gz"));
  const times = images.map(async (name) => {
    const { mtimeMs } = await fs.promises.stat(path.join(folder, name));
    return `${name} ${mtimeMs}`;
  });
  return new Set(await Promise.all(times));
}

/** Which part of the files the converter has reached, by what it has said so far. */
function readProgress(log: string): number {
  const found = Number(/Found (\d+) DICOM/.exec(log)?.[1] ?? 0);
  const counts = [...log.matchAll(/^Convert (\d+) DICOM/gm)].map(([, count]) => Number(count));
  return found && counts.reduce((sum, count) => sum + count, 0) / found;
}

/** Turns a folder of DICOM files into images, with a program that does this well. */
export class DicomModule extends BaseModule {
  override name = "Dicom Conversion";
  /** It works on the disk and starts a program. */
  override useworker = false;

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

  /** The program for this operating system; false when there is none. */
  async getdcm2niibinary(): Promise<string | false> {
    const local = machine();
    const { fs, os, path } = local;
    const system = os.platform();
    if (!Object.hasOwn(converters, system)) {
      console.log("Cannot process dcm2nii for unknown architecture", system, "returned by os.platform"); // prettier-ignore
      return false;
    }
    const program = converters[system];
    const places = ["", "../../web", "../web"].map((folder) =>
      path.resolve(platform.programFolder ?? "", folder, converterFolder, program),
    );
    const found = places.find((place) => fs.existsSync(place));
    if (found) {
      const { size } = await fs.promises.stat(found);
      console.log(`....\n.... dcm2niix binary found=${found} size=${size / 1024}Kb`);
      return found;
    }
    if (system === "linux" && isInstalled(local, "dcm2niix")) return "dcm2niix";
    throw new Error(`The program that converts DICOM files is missing: ${places[0]}`);
  }

  /** Gives the folder of the images. */
  override async directInvokeAlgorithm(vals: ParameterValues): Promise<string> {
    console.log(`oooo invoking: dicommodule with vals ${JSON.stringify(vals)}`);
    const local = machine();
    const isOnWindows = local.path.sep === "\\";
    const [input, output] = [vals.inputDirectory, vals.outputDirectory].map((name) =>
      isOnWindows ? filenameUnixToWindows(String(name)) : String(name),
    );
    if (!input || !output) throw new Error("No input or output directory specified.");
    if (!filesystemutils.validateFilename(input)) throw new Error(`Bad Input directory ${input}`);
    if (!filesystemutils.validateFilename(output))
      throw new Error(`Bad output directory ${output}`);
    await genericio.makeDirectory(output).catch((cause) => {
      throw new Error(`Failed to create output directory ${output}`, { cause });
    });

    if (!this.parseBoolean(vals.convertbids)) {
      await this.convert(input, output);
      console.log(".... all done (no bids), returning output path = ", output);
      return output;
    }
    const temporary = await makeTemporaryFolder(local);
    await this.convert(input, temporary);
    const result = await new BidsModule().directInvokeAlgorithm({
      inputDirectory: temporary,
      outputDirectory: output,
      scansName: local.path.basename(input),
    });
    console.log(".... removing temporary directory = ", temporary);
    await genericio.deleteDirectory(temporary);
    console.log(".... all done (bids), returning output path = ", output);
    return result;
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
    const before = await listImages(local, target);
    let said = "";
    const log = await executeCommandAndLog(command, local.path.resolve(), (text) => {
      said += text;
      this.onProgress?.(readProgress(said));
    });
    if (platform.environment === "desktop") console.log(log);
    // The code also tells of partial success: some folders hold files that are no images.
    const code = log.slice(log.lastIndexOf("=") + 1);
    const after = await listImages(local, target);
    const hasNewImage = [...after].some((image) => !before.has(image));
    if (code !== "0" && !hasNewImage) {
      const lastWords = log.split("\n exit code =")[0].trim().split("\n").at(-1);
      throw new Error(`The DICOM files could not be converted: ${lastWords || `code ${code}`}`);
    }
  }
}

/** A new folder that only this user can open: scans carry names. */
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
