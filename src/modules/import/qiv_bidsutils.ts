/** Sorts the images of the DICOM converter into folders by their kind. */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import { addEnding, writeInTurn } from "./newfiles.js";

const kinds = ["func", "anat", "diff", "localizer"] as const;
type Kind = (typeof kinds)[number];

const jobFile = "dicom_job.json";
const imageEnding = ".nii.gz";

interface JobEntry {
  name: string;
  filename: string;
  tag: "Functional" | "Anatomical" | "3DAnatomical" | "DTI" | "None";
  hash: string;
  supportingfiles: string[];
  details: string;
}

/** An image on its way into the folder of its kind. */
interface Scan {
  path: string;
  basename: string;
  kind: Kind;
  /** Base names of the files that belong to the image. */
  sideFiles: string[];
}

export interface BidsFolders {
  /** Folder with the converter's images. */
  indir?: string;
  /** Folder in which the folder "source" is made. */
  outdir?: string;
  /** Name of the folder with the DICOM files. The converter's file names begin with it. */
  scansName?: string;
}

const terminal = (color: "green" | "yellow", text: string) =>
  platform.local?.termcolors[color](text) ?? text;

export function getSourceDirectory(outdir: string): string {
  return genericio.joinFilenames(outdir, "source");
}

async function makeDir(directory: string): Promise<void> {
  const isNew = await genericio.makeDirectory(directory);
  if (isNew === false) console.log("Directory Exists Ignoring");
}

/** Reads one image after the other, since a study may hold more than fits into memory. */
async function calculateChecksums(paths: string[]): Promise<string[]> {
  const hashes: string[] = [];
  for (const path of paths) {
    const checksum = await genericio.makeFileChecksum(path);
    if (!checksum) throw new Error(`No checksum of ${path} can be made here.`);
    hashes.push(checksum.output.hash);
  }
  console.log("done calculating checksums");
  return hashes;
}

/**
 * The part of an image's name that describes its scan, in small letters. It follows the name of the
 * DICOM folder, often the patient's. There the converter has replaced special letters by others.
 */
function describeScan(basename: string, folderName: string): string {
  const name = basename.toLowerCase();
  let end = 0;
  let hasOwnSpelling = false;
  for (const character of folderName.toLowerCase()) {
    if (character > "\x7f") hasOwnSpelling = true;
    if (!/[a-z\d]/.test(character)) continue;
    const next = name.indexOf(character, end);
    const isNamedAfter = hasOwnSpelling || !/[a-z\d]/.test(name.slice(end, next));
    if (next < 0 || !isNamedAfter) return name;
    end = next + 1;
  }
  return name.slice(end);
}

function chooseKind(path: string, description: string, listing: Set<string>): Kind {
  const holds = (word: string) => description.includes(word);
  if (holds("bold") || holds("asl")) return "func";
  if (holds("localizer")) return "localizer";
  const bvalues = `${path.slice(0, -imageEnding.length)}.bval`;
  console.log(path, ",", path.slice(0, -imageEnding.length), "->", bvalues);
  return holds(".bval") || holds(".bvec") || listing.has(bvalues) ? "diff" : "anat";
}

const nameToFirstDot = (basename: string) => basename.split(".")[0].toLowerCase();
const nameToEnding = (basename: string) =>
  basename.toLowerCase().replace(/(\.nii\.gz|\.[^.]*)$/, "");

function sortScans(images: string[], listing: string[], scansName: string): Scan[] {
  const present = new Set(listing);
  const candidates = listing
    .filter((path) => !path.includes(".nii"))
    .map((path) => genericio.getBaseName(path));
  const baseNames = images.map((path) => genericio.getBaseName(path));
  const imageNames = new Set(baseNames.map(nameToEnding));
  return images.map((path, i) => {
    const basename = baseNames[i];
    // Some folders have names with dots, such as 1.2.840. Then the names of all images are equal up
    // to the first dot.
    const belongs = (file: string) =>
      imageNames.has(nameToEnding(file))
        ? nameToEnding(file) === nameToEnding(basename)
        : nameToFirstDot(file) === nameToFirstDot(basename);
    const kind = chooseKind(path, describeScan(basename, scansName), present);
    return { path, basename, kind, sideFiles: candidates.filter(belongs) };
  });
}

/**
 * Describes a study by its date. The converter writes the time of a series as fourteen digits, but
 * patients' numbers may be as long.
 */
function describeStudy(scan: string): string {
  for (const [digits] of scan.matchAll(/\d+/g)) {
    const [, year, month, day, hour, minute] =
      /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)\d\d$/.exec(digits) ?? [];
    const time = new Date(`${year}-${month}-${day}T${hour}:${minute}`);
    if (Number.isNaN(time.getTime())) continue;
    return `DICOM Dataset generated on ${month}/${day}, ${year} at ${hour}:${minute}`;
  }
  return "DICOM Dataset";
}

/** Makes the job's entry for an image. `ending` was added to the names of the copies. */
function makeEntry(scan: Scan, ending: string, hash: string, source: string): JobEntry {
  const { kind } = scan;
  const [basename, ...sideFiles] = [scan.basename, ...scan.sideFiles].map((file) =>
    addEnding(file, ending),
  );
  const filename = `${kind}${genericio.getPathSeparator()}${basename}`;
  const name = basename.slice(0, -imageEnding.length);
  const directions = sideFiles.find((file) => file === `${name}.bvec`);
  const copy = genericio.joinFilenames(source, filename);
  const tags = {
    func: "Functional",
    diff: "DTI",
    anat: /3d/i.test(copy) ? "3DAnatomical" : "Anatomical",
    localizer: "None",
  } as const;
  return {
    name,
    filename,
    tag: directions ? "DTI" : tags[kind],
    hash,
    supportingfiles: sideFiles.map((file) => `${kind}/${file}`),
    details: directions
      ? genericio.joinFilenames(genericio.joinFilenames(source, kind), directions)
      : "",
  };
}

async function convert(indir: string, outdir: string, scansName: string): Promise<string> {
  const matching = (pattern: string) =>
    genericio.getMatchingFiles(genericio.joinFilenames(genericio.escapePattern(indir), pattern));
  const images = await matching(`*${imageEnding}`);
  const listing = await matching("*");
  console.log(terminal("green", `.... Flist : ${images.join("\n\t")}`));
  console.log(terminal("yellow", `... Supporting files : ${listing.join("\n\t")}`));
  if (images.length === 0) throw new Error(`No data to convert in ${indir}`);

  const source = getSourceDirectory(outdir);
  await makeDir(source).catch((error) => {
    throw new Error(`Failed to make directory ${reasonText(error)}`, { cause: error });
  });
  console.log(terminal("green", `....\nCreated output directory : ${source}`));
  for (const kind of kinds) {
    await makeDir(genericio.joinFilenames(source, kind)).catch((error) => {
      throw new Error(`failed to make directory${reasonText(error)}`, { cause: error });
    });
  }

  const scans = sortScans(images, listing, scansName);
  const pairs = scans.flatMap(({ basename, kind, sideFiles }) =>
    [...sideFiles, basename].map((file) => {
      const folder = genericio.joinFilenames(source, kind);
      const [from, to] = [indir, folder].map((place) => genericio.joinFilenames(place, file));
      return { from, to };
    }),
  );
  await writeInTurn(async (findEnding) => {
    const ending = await findEnding((each) => pairs.map(({ to }) => addEnding(to, each)));
    const copies = pairs.map(({ from, to }) =>
      genericio.copyFile(`${from}&&${addEnding(to, ending)}`),
    );
    const [hashes] = await Promise.all([calculateChecksums(images), ...copies]);
    const job = {
      qivformat: "DICOMImport",
      bidsversion: "1.1.0",
      description: describeStudy(describeScan(scans[0].basename, scansName)),
      job: scans.map((scan, i) => makeEntry(scan, ending, hashes[i], source)),
    };
    const target = genericio.joinFilenames(source, jobFile);
    const jobEnding = await findEnding((each) => [addEnding(target, each)]);
    await genericio.write(addEnding(target, jobEnding), JSON.stringify(job, null, 2));
  });
  console.log("----- output directory", source);
  return source;
}

/**
 * Copies images and the files that belong to them into folders by their kind, and lists them in a
 * job file. Files of earlier imports stay as they are, and the new ones get other names. Always
 * resolves: with the folder "source", or with the reason for a failure.
 */
export async function dicom2BIDS(folders: BidsFolders): Promise<string> {
  const { indir = "", outdir = "", scansName = "" } = folders;
  console.log(terminal("yellow", `opts=${JSON.stringify({ indir, outdir })}`));
  console.log(terminal("yellow", ".... Now converting files to BIDS format."));
  try {
    return await convert(indir, outdir, scansName);
  } catch (error) {
    console.log("Error=", reasonText(error));
    return reasonText(error);
  }
}
