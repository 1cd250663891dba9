/*
 * Wraps the sorting of converted images as a module with a form. The description names the folder
 * parameters, and directInvokeAlgorithm reads the values back by the same varnames and passes them
 * to dicom2BIDS, which does all work on files. That function reports failures as text, so the
 * module turns them into errors.
 */
import { tempdir } from "../../core/qiv_filesystemutils.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import type { ParameterItem } from "../framework/description.js";
import { dicom2BIDS, getSourceDirectory } from "./qiv_bidsutils.js";

const folderParam = { priority: 1, advanced: true, gui: "entrywidget", type: "string" } as const;

export function getInputFolderParam(folder = ""): ParameterItem {
  return {
    ...folderParam,
    name: "Input Directory",
    description: "Input directory for the DICOM conversion",
    varname: "inputDirectory",
    default: folder,
  };
}

/**
 * Marked as not required here, while the input folder leaves that choice to the description that
 * uses it.
 */
export function getOutputFolderParam(folder = ""): ParameterItem {
  return {
    ...folderParam,
    name: "Output Directory",
    description:
      "Output directory for the DICOM conversion. Optional, saves in /tmp if not specified",
    varname: "outputDirectory",
    required: false,
    default: folder,
  };
}

/** Description that both conversions share. */
export const conversionDescription = {
  name: "Dicom Conversion",
  description:
    "This module converts raw DICOM data into NIFTI form using dcm2niix, then formats it to BIDS specifications",
  author: "Qivara Web",
  version: "1.0",
  buttonName: "Execute",
  shortname: "info",
  inputs: [],
  outputs: [
    {
      type: "text",
      name: "Results",
      description: "log file",
      varname: "logoutput",
      required: false,
      extension: ".qivtext",
    },
  ],
} satisfies Partial<ModuleDescription>;

/** Sorts converted DICOM images into folders by their kind. */
export class BidsModule extends BaseModule {
  override name = "Info";
  /** Only the page can reach the disk. */
  override useworker = false;

  override createDescription(): ModuleDescription {
    return {
      ...conversionDescription,
      params: [
        { ...getInputFolderParam("Error: no input directory specified"), required: true },
        getOutputFolderParam(tempdir),
        baseutils.getDebugParam(),
      ],
    };
  }

  /** Returns the folder "source", which holds a folder for each kind of image. */
  override async directInvokeAlgorithm(vals: ParameterValues): Promise<string> {
    const [indir, outdir] = [vals.inputDirectory, vals.outputDirectory].map(String);
    // No parameter of the form sets this, so it is empty unless a caller adds it. With "Smith_J",
    // smith_j_bold.nii.gz is judged by "_bold.nii.gz" alone; with an empty name the whole file
    // name decides.
    const scansName = String(vals.scansName ?? "");
    const result = await dicom2BIDS({ indir, outdir, scansName });
    // dicom2BIDS never rejects: it resolves with the folder or with the reason for a failure. Only
    // a comparison with the expected folder tells them apart, so both must build that path with
    // getSourceDirectory.
    if (result !== getSourceDirectory(outdir)) throw new Error(result);
    return result;
  }
}
