/**
 * Reads from the parameter files of a ParaVision study what they say about one series of images.
 */
import * as genericio from "../../core/qiv_genericio.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import { readParameterFile, type ParameterRecord } from "./parameterfile.js";
import { dualPrint, printFileStats } from "./paravisionlog.js";

export interface WrittenImage {
  filename: string;
  dimensions: number[];
}

/**
 * All that is known about a series. The details file beside the images lists the fields in this
 * order. Lists hold texts as in the parameter files, unless they are lists of numbers.
 */
export interface SeriesRecord {
  originalfilename: string;
  forceorient: string;
  /** Why the series can't be converted. */
  error?: string;
  havereco?: boolean;
  /** "axial", "coronal", or something else for sagittal. */
  orient?: string;
  numechos?: string;
  method?: string;
  patientpos?: string;
  byteorder?: string;
  wordtype?: string;
  dims?: number[];
  /** Extent of the image along each axis, in the unit of `coreunits`. */
  fov?: number[];
  /** Kind of each element in a frame group, such as "<DTI_FA>". */
  names?: string[];
  description?: string[];
  coreunits?: string[];
  /** Millimetres in one unit of `coreunits`. */
  fovscale?: number;
  /** Millimetres from voxel to voxel. */
  spa?: number[];
  twod?: string;
  thick?: number;
  gapmode?: string;
  gap?: number;
  axis?: string[];
  repeats?: number;
  bitpix?: number;
  /** Number of diffusion directions; -1 for series without diffusion. */
  ndir?: number;
  /** Images for each direction. */
  nbval?: number;
  /** Images without a direction. */
  nb0?: number;
  diffdir?: string | false;
  /** Directions of diffusion, as three numbers each. */
  dwdir?: string[];
  /** Offset and slope of the intensities, one of each for every stored slice. */
  offset?: string[];
  slopes?: string[];
  /** Path of the files to write, without their endings. */
  basename?: string;
  displaynames?: string[];
  imageDimensions?: number[];
  partnames?: string[];
  [group: `part_${string}`]: string[];
  detailsname?: string;
  directionsname?: string;
  /**
   * The images that were written. The details file can't list them, since it is written before this
   * is set.
   */
  written?: WrittenImage[];
}

/** A series that can be converted. */
export type Series = Required<Omit<SeriesRecord, "error">> & SeriesRecord;

/**
 * Makes a text that was typed at the scanner safe for file names. "&&" goes too, as it stands
 * between two names when files are copied.
 */
export function asNamePart(text: string): string {
  const part = text.replace(/[/\\:\u0000-\u001f\u007f]|&{2,}/g, "_");
  return part.replaceAll("..", "_");
}

/** Replaces blanks and removes brackets, for file names and for names in lists. */
export function withoutBlanks(name: string): string {
  return name.replace(/[ \t]/g, "_").replace(/[()]/g, "");
}

/** The most frames that an image can hold. */
const mostFrames = 32767;

const isList = (value: unknown): value is string[] => Array.isArray(value);

/** Reads values of the needed kind from a parameter record. */
class Parameters {
  constructor(
    private readonly record: ParameterRecord,
    private readonly filename: string,
  ) {}

  /** Leaves out the mark at the end of the file, which the last list also contains. */
  list(name: string): string[] | undefined {
    const value = this.record.get(name);
    if (!isList(value)) return value === undefined ? value : [value];
    const end = value.findIndex((word) => word.startsWith("##"));
    return end < 0 ? value : value.slice(0, end);
  }

  text(name: string): string | undefined {
    return this.list(name)?.join(" ");
  }

  integer(name: string): number | undefined {
    const value = parseInt(this.list(name)?.[0] ?? "", 10);
    return Number.isNaN(value) ? undefined : value;
  }

  /** Reads a number of frames, such as that of repetitions. Fails if no image can hold so many. */
  count(name: string): number | undefined {
    const value = this.integer(name);
    if (value === undefined || value <= mostFrames) return value;
    throw new Error(`The ${this.filename} file gives an impossible ${name}: ${value}`);
  }

  need<T>(name: string, value: T | undefined): T {
    if (value !== undefined) return value;
    throw new Error(`${this.filename} does not tell ${name}`);
  }

  numbers(name: string): number[] {
    const values = this.need(name, this.list(name)).map(Number);
    if (values.length > 0 && values.every(Number.isFinite)) return values;
    throw new Error(`${name} in ${this.filename} is not a list of numbers`);
  }
}

/** The name of the scan method: RARE for <Bruker:RARE>. */
function methodName(method: string): string {
  const start = method.indexOf(":") + 1;
  return asNamePart(method.slice(start, Math.max(start, method.indexOf(">"))));
}

const wordBits: Record<string, number> = { _32BIT_SGN_INT: 32, _16BIT_SGN_INT: 16 };

function readGrid(series: SeriesRecord, visual: Parameters, method: Parameters, scan: Parameters) {
  const dims = visual.numbers("VisuCoreSize").map(Math.trunc);
  const fov = visual.numbers("VisuCoreExtent");
  const names = visual.list("VisuFGElemId") ?? [];
  Object.assign(series, { dims, fov });
  series.names = names.length > 1 ? names : ["Not set"];
  if (names.length > 1) series.description = visual.list("VisuFGElemComment");
  series.coreunits = visual.need("VisuCoreUnits", visual.list("VisuCoreUnits"));
  series.fovscale = series.coreunits[0] === "<mm>" ? 1 : 10;
  const twod = method.need("PVM_SpatDimEnum", method.text("PVM_SpatDimEnum"));
  const slab: SeriesRecord = {} as SeriesRecord;
  if (twod.includes("2D")) {
    dims[2] = method.need("PVM_SPackArrNSlices", method.integer("PVM_SPackArrNSlices"));
    slab.thick = scan.numbers("ACQ_slice_thick")[0];
    slab.gapmode = method.need(
      "PVM_SPackArrSliceGapMode",
      method.list("PVM_SPackArrSliceGapMode"),
    )[0];
    slab.gap = method.numbers("PVM_SPackArrSliceGap")[0];
    const step = slab.gapmode === "contiguous" ? slab.thick : slab.thick + slab.gap;
    fov[2] = (step * dims[2]) / series.fovscale;
  }
  const axes = [0, 1, 2];
  series.spa = axes.map((axis) => (fov[axis] * series.fovscale!) / dims[axis]);
  if (
    !axes.every((axis) => dims[axis] > 0 && series.spa![axis] > 0 && series.spa![axis] < Infinity)
  ) {
    throw new Error(`The parameter files give an impossible grid: ${dims} voxels over ${fov}`);
  }
  Object.assign(series, { twod, ...slab });
}

function readDiffusion(series: SeriesRecord, method: Parameters): void {
  Object.assign(series, { ndir: -1, nbval: 0, nb0: 1 });
  if (!series.havereco) return;
  series.diffdir = method.text("PVM_DwNDiffDir") ?? false;
  if (series.diffdir === false) return;
  const count = (name: string) => method.need(name, method.count(name));
  series.ndir = count("PVM_DwNDiffDir");
  series.nbval = count("PVM_DwNDiffExpEach");
  series.nb0 = count("PVM_DwAoImages");
  series.dwdir = method.list("PVM_DwDir");
}

/** Kinds of frames between one slice and the next that the import can't sort. */
function findUnknownFrames(series: SeriesRecord, visual: Parameters): string[] {
  // The text lists the groups, such as "(5, <FG_ECHO>, <>, 0, 2)". The first changes fastest.
  const order = (visual.text("VisuFGOrderDesc") ?? "").matchAll(/\((\d+), *<(\w*)>/g);
  const groups = [...order]
    .map(([, count, kind]) => ({ count: Number(count), kind }))
    .filter(({ count }) => count > 1);
  const slices = groups.findIndex(({ kind }) => kind === "FG_SLICE");
  const { names = [], numechos } = series;
  const isKnown = ({ kind, count }: (typeof groups)[number]) =>
    (kind === "FG_ECHO" && count === Number(numechos)) ||
    (names[0] === "<DTI_FA>" && count === names.length);
  return groups
    .slice(0, Math.max(slices, 0))
    .filter((group) => !isKnown(group))
    .map(({ kind }) => kind);
}

function nameFiles(series: SeriesRecord, outprefix: string, request: string, folder: string): void {
  const method = methodName(series.method!);
  const suffixes: Record<string, string> = { RAS: "_ras", LPS: "_lps" };
  const suffix = Object.hasOwn(suffixes, request) ? suffixes[request] : "";
  const diffusion = series.ndir! > 0 && series.repeats! < 2 ? "_DTI" : "";
  const whole = `${outprefix}_${method}${suffix}${diffusion}`;
  const name = genericio.getBaseName(whole);
  series.basename = whole.slice(0, whole.length - name.length) + withoutBlanks(name.trim());
  const reconstruction = genericio.getBaseName(folder);
  const scan = genericio.getBaseName(genericio.getNormalizedFilename(`${folder}/../..`));
  series.displaynames = [withoutBlanks(`${scan}_${method}_${reconstruction}`)];
}

/**
 * Reads the parameter files that belong to a "2dseq" file. The record has an `error` if the file
 * can't be converted.
 */
export async function parseTextFiles(
  filename: string,
  outprefix: string,
  debug: boolean,
  forceorient: string,
): Promise<SeriesRecord> {
  const series: SeriesRecord = {
    originalfilename: filename,
    forceorient: userpreferences.sanitizeOrientationOnLoad(forceorient),
  };
  const fail = (error: string) => Object.assign(series, { error });
  dualPrint();
  dualPrint("+++++ reading ", filename);
  if (genericio.getBaseName(filename) !== "2dseq") return fail("Bad Tailname !== 2dseq ");

  const folder = genericio.getDirectoryName(filename);
  const beside = (name: string) => genericio.getNormalizedFilename(`${folder}/${name}`);
  series.havereco = (await printFileStats(beside("reco"))) === 1;
  const files = ["visu_pars", "../../method", "../../acqp"].map(beside);
  for (const file of [...files, filename]) {
    if (!(await printFileStats(file, true))) return fail("One or more files are missing");
  }
  const records = await Promise.all(files.map((file) => readParameterFile(file, debug ? 1 : 0)));
  const [visual, method, scan] = records.map((record, i) => {
    if (record) return new Parameters(record, genericio.getBaseName(files[i]));
    throw new Error(`${files[i]} can't be read`);
  });

  const orient = method.list("PVM_SPackArrSliceOrient") ?? ["axial"];
  if (orient.length > 1) return fail(`multi orientation localizer ${orient.join(",")}`);
  series.orient = orient[0];
  series.numechos = method.text("PVM_NEchoImages");
  series.method = method.need("Method", method.text("Method"));
  series.patientpos = scan.text("ACQ_patient_pos");
  series.byteorder = visual.text("VisuCoreByteOrder");
  series.wordtype = visual.text("VisuCoreWordType") ?? "";
  readGrid(series, visual, method, scan);
  series.axis = method.list("PVM_SPackArrReadOrient");
  series.repeats = method.count("PVM_NRepetitions") ?? 1;
  series.bitpix = Object.hasOwn(wordBits, series.wordtype) ? wordBits[series.wordtype] : 0;
  if (series.bitpix === 0) fail(`unknown wordtype: ${series.wordtype}`);
  const unknown = findUnknownFrames(series, visual);
  if (unknown.length > 0) fail(`unknown frames between the slices: ${unknown.join(",")}`);
  readDiffusion(series, method);
  series.offset = visual.list("VisuCoreDataOffs");
  series.slopes = visual.list("VisuCoreDataSlope");
  nameFiles(series, outprefix, forceorient, folder);
  return series;
}
