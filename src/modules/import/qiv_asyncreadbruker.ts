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
  /** So many characters of each name lead to the folder that holds the one that was searched. */
  len: number;
}

/** Where the images lie in a study, in a scan, in its "pdata" and in one reconstruction. */
const places = ["/*/pdata/*/2dseq", "/pdata/*/2dseq", "/*/2dseq", "/2dseq"];

export async function getMatchingFilenames(f: string): Promise<Matches> {
  const folder = genericio.getNormalizedFilename(f);
  const len = folder.length - genericio.getBaseName(folder).length;
  for (const place of places) {
    const pattern = genericio.getNormalizedFilename(genericio.escapePattern(folder) + place);
    const found = await genericio.getMatchingFiles(pattern);
    // Buckets name their objects without the "/" at the top.
    const names = found.map((name) => genericio.getNormalizedFilename(name));
    if (names.length > 0) return { names, len };
  }
  return { names: [], len };
}

/** Converts one file "2dseq". The record carries an `error` when that can't be done. */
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
  // The maps of a series that was measured repeatedly keep the number of its repetitions.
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

/** What the study calls the animal or person; empty when it doesn't tell. */
async function readSubject(image: string): Promise<string> {
  const scan = genericio.getNormalizedFilename(`${genericio.getDirectoryName(image)}/../..`);
  const parameters = await readParameterFile(genericio.joinFilenames(scan, "visu_pars"));
  // Its words are the first of the list.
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
  /** With an `error` if the series can't be converted. */
  record: SeriesRecord;
}

async function planConversions({ names, len }: Matches): Promise<Conversion[]> {
  const subject = await readSubject(names[0]);
  const separator = genericio.getPathSeparator();
  const conversions = names.map((path) => {
    const foldersIn = (name: string) =>
      genericio.getDirectoryName(name).split(separator).filter(Boolean);
    const inside = foldersIn(path.slice(len));
    // Where a folder inside a scan was searched, the path from there on says too little.
    const folders = inside.length < 3 ? foldersIn(path).slice(-3) : inside;
    return { path, ...nameOutput(folders, subject) };
  });
  return conversions.sort((a, b) => a.scan - b.scan);
}

const roundedExtents = (fov: number[]) => fov.map((extent) => Math.round(extent * 100) / 100);

export type AddCallback = (name: string, fname: string, infoname: string) => void;

/**
 * Whether there is a job file, what to tell the user, a line for each series that could not be
 * converted, and the job file.
 */
export type BatchResult = [
  success: boolean,
  message: unknown,
  failures: string[],
  jobName?: string,
];

/** Notes in the folder `outprefix` what is converted into it, and gives the reason if that can't be done. */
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
