/** Converts the studies of ParaVision scanners to images. */
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import { readParameterFile } from "./parameterfile.js";
import { writeInTurn } from "./newfiles.js";
import {
  listSeriesFiles,
  saveMultiPartDTIFile,
  saveMultiPartReconstructedDTIFile,
  saveRegularImage,
} from "./paravisionimages.js";
import { formatJob, type JobEntry } from "./paravisionjob.js";
import { dualPrint } from "./paravisionlog.js";
import { asNamePart, parseTextFiles, type Series, type SeriesRecord } from "./paravisionseries.js";

export interface Matches {
  names: string[];
  /** Length of the start that all names share: the path of the folder above the searched one. */
  len: number;
}

/** Patterns that find the images of a study, a scan, its folder "pdata" and one reconstruction. */
const places = ["/*/pdata/*/2dseq", "/pdata/*/2dseq", "/*/2dseq", "/2dseq"];

export async function getMatchingFilenames(f: string): Promise<Matches> {
  const folder = genericio.getNormalizedFilename(f);
  const len = folder.length - genericio.getBaseName(folder).length;
  for (const place of places) {
    const pattern = genericio.getNormalizedFilename(genericio.escapePattern(folder) + place);
    const found = await genericio.getMatchingFiles(pattern);
    // S3 buckets name their files without a "/" at the start.
    const names = found.map((name) => genericio.getNormalizedFilename(name));
    if (names.length > 0) return { names, len };
  }
  return { names: [], len };
}

/** Converts one "2dseq" file. The record has an `error` if that can't be done. */
export async function readFile(
  filename: string,
  outprefix: string,
  forceorient: string,
  debug = false,
): Promise<SeriesRecord> {
  const record = await parseTextFiles(filename, outprefix, debug, forceorient);
  return record.error ? record : convertSeries(record as Series, debug);
}

async function convertSeries(series: Series, debug: boolean): Promise<Series> {
  dualPrint("+++++ ", series.basename);
  // Look for maps first: they keep the number of repetitions of the data that they were made from.
  if (series.names[0] === "<DTI_FA>") {
    dualPrint("_____ Processing as multi part reconstructed dti file.");
    await saveMultiPartReconstructedDTIFile(series, debug);
  } else if (series.ndir > 0 && series.repeats > 1) {
    dualPrint("_____ Processing as multi part raw dti file.");
    await saveMultiPartDTIFile(series, debug);
  } else {
    dualPrint("_____ Processing as normal file.");
    await saveRegularImage(series, debug);
  }
  return series;
}

interface Output {
  name: string;
  /** The number of the scan, by which series are sorted. */
  scan: number;
}

/** Names an output by the folders that lead to its "2dseq": study1/5/pdata/2 gives study1_s5_2. */
export function nameOutput(folders: string[], subject: string): Output {
  const [reconstruction, , place = ""] = folders.toReversed();
  const above = folders.slice(0, -3);
  if (subject) above[0] = subject;
  const scan = parseInt(place, 10) || 0;
  const parts = [...above, scan > 0 ? `s${place}` : place];
  if (reconstruction !== "1") parts.push(reconstruction);
  return { name: parts.filter(Boolean).join("_"), scan };
}

/** Name of the animal or person in the study; empty when the study gives none. */
async function readSubject(image: string): Promise<string> {
  const scan = genericio.getNormalizedFilename(`${genericio.getDirectoryName(image)}/../..`);
  const parameters = await readParameterFile(genericio.joinFilenames(scan, "visu_pars"));
  // The list begins with the words of the name.
  const words = [parameters?.get("VisuSubjectId") ?? ""].flat().join(" ");
  const id = /^<([^>]*)>/.exec(words)?.[1] ?? "";
  return asNamePart(id.trim().replace(/\s+/g, "_"));
}

interface Conversion extends Output {
  path: string;
}

interface PlannedSeries {
  path: string;
  prefix: string;
  /** Has an `error` if the series can't be converted. */
  record: SeriesRecord;
}

async function planConversions({ names, len }: Matches): Promise<Conversion[]> {
  const subject = await readSubject(names[0]);
  const separator = genericio.getPathSeparator();
  const conversions = names.map((path) => {
    const foldersIn = (name: string) =>
      genericio.getDirectoryName(name).split(separator).filter(Boolean);
    const inside = foldersIn(path.slice(len));
    // When a folder inside a scan was searched, the path below that folder is too short to name the
    // scan.
    const folders = inside.length < 3 ? foldersIn(path).slice(-3) : inside;
    return { path, ...nameOutput(folders, subject) };
  });
  return conversions.sort((a, b) => a.scan - b.scan);
}

const roundedExtents = (fov: number[]) => fov.map((extent) => Math.round(extent * 100) / 100);

export type AddCallback = (name: string, fname: string, infoname: string) => void;

/**
 * The result of an import: whether there is a job file, a message for the user, a line for each
 * series that could not be converted, and the name of the job file.
 */
export type BatchResult = [
  success: boolean,
  message: unknown,
  failures: string[],
  jobName?: string,
];

/**
 * Writes to the folder `outprefix` a log of what is converted into it. Returns null, or the reason
 * why that is impossible.
 */
export async function startLog(
  filename: string,
  outprefix: string,
  orientation: string,
): Promise<unknown> {
  try {
    if (!(await genericio.isDirectory(outprefix))) {
      return ` cannot write to ${outprefix}. It is not a directory\n`;
    }
  } catch (error) {
    return error;
  }
  try {
    const log = [filename, outprefix, orientation].join(" ");
    await genericio.write(genericio.joinFilenames(outprefix, "log.txt"), log);
    return null;
  } catch {
    return `Cannot write to output directory ${outprefix}`;
  }
}

/**
 * Converts all series below a folder into the folder `outprefix`, and lists them in a job file. Files
 * that are there already stay as they are, and the new ones get other names.
 */
export async function readMultiple(
  filename: string,
  outprefix: string,
  forceorient: string | undefined,
  addCallback?: AddCallback | null,
  infoCallback: ((text: string) => Promise<unknown>) | null = null,
  debug = false,
): Promise<BatchResult> {
  const orientation = forceorient ?? "";
  const objection = await startLog(filename, outprefix, orientation);
  if (objection) return [false, objection, []];
  const matches = await getMatchingFilenames(filename);
  if (matches.names.length === 0) return [false, "no files found", []];

  const planned: PlannedSeries[] = [];
  for (const { path, name } of await planConversions(matches)) {
    const prefix = genericio.joinFilenames(outprefix, name);
    const record = await parseTextFiles(path, prefix, debug, orientation).catch(
      (error: unknown) => ({ error: reasonText(error) }) as SeriesRecord,
    );
    planned.push({ path, prefix, record });
  }

  const job: JobEntry[] = [];
  const failures: string[] = [];
  const convert = async ({ path, prefix, record }: PlannedSeries, ending: string) => {
    await infoCallback?.(`Converting ${path} ->${prefix}`);
    try {
      if (record.error) throw new Error(record.error);
      record.basename += ending;
      const series = await convertSeries(record as Series, debug);
      const { written, displaynames, fov, detailsname } = series;
      for (const [i, { filename, dimensions }] of written.entries()) {
        const entry = `${displaynames[i]} (${dimensions}) (${roundedExtents(fov)})`;
        const [file, details] = [filename, detailsname].map((name) => genericio.getBaseName(name));
        job.push({ name: entry, filename: file, details });
        if (addCallback) addCallback(entry, filename, detailsname);
        else dualPrint("+++++ adding ", entry, " ", filename, ",", detailsname);
      }
    } catch (error) {
      dualPrint("----- ERROR: ", reasonText(error));
      failures.push(`${path.slice(matches.len)}: ${reasonText(error)}`);
    }
  };
  const usable = planned.map(({ record }) => record).filter(({ error }) => !error) as Series[];
  const suffix = ["RAS", "LPS"].includes(orientation) ? `_${orientation}` : "";
  const nameJob = (ending: string) =>
    genericio.joinFilenames(outprefix, `paravisionconvert${suffix}${ending}.json`);
  const jobName = await writeInTurn(async (findEnding) => {
    const ending = await findEnding((each) =>
      usable.flatMap((series) => listSeriesFiles(series, each)),
    );
    for (const series of planned) await convert(series, ending);
    const name = nameJob(await findEnding((each) => [nameJob(each)]));
    await genericio.write(name, formatJob(job));
    return name;
  });
  return [true, `saved job in ${jobName}`, failures, jobName];
}
