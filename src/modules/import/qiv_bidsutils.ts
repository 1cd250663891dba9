/** Sorts the images that the DICOM converter wrote into folders by their kind. */
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import { tempdir } from "../../core/qiv_filesystemutils.js";
import { reasonText } from "../../core/reasontext.js";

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
  /** The base names of the files that belong to it. */
  sideFiles: string[];
}

export interface BidsFolders {
  /** Where the converter left its images. */
  indir?: string;
  /** Gets the folder "source". */
  outdir?: string;
  /** What the folder of the DICOM files is called: the converter's names begin with it. */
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

/** One after the other: a study may hold more images than fit into memory. */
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

/** Kinds in the name of a folder, and not only letters of a name such as Aslan. */
const kindAsWord = /(?<![a-z])(bold|asl|localizer)(?![a-z])/i;

/**
 * What a path says about its scan. The temporary folder bears the name of the user, and that of the
 * DICOM files often the patient's.
 */
function withoutPeople(path: string, scansName: string): string {
  const own = tempdir && path.startsWith(tempdir) ? path.slice(tempdir.length) : path;
  const basename = genericio.getBaseName(own);
  const asWritten = (name: string) => name.replace(/[^a-z\d]/gi, "_");
  const isNamedAfter = scansName && asWritten(basename).startsWith(asWritten(scansName));
  if (!isNamedAfter || kindAsWord.test(scansName)) return own;
  return own.slice(0, own.length - basename.length) + basename.slice(scansName.length);
}

function chooseKind(path: string, listing: Set<string>, scansName: string): Kind {
  const words = withoutPeople(path, scansName).toLowerCase();
  const holds = (word: string) => words.indexOf(word) > 0;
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
    // The folders of scanners bear numbers with dots, with which all images of a study begin.
    const belongs = (file: string) =>
      imageNames.has(nameToEnding(file))
        ? nameToEnding(file) === nameToEnding(basename)
        : nameToFirstDot(file) === nameToFirstDot(basename);
    const kind = chooseKind(path, present, scansName);
    return { path, basename, kind, sideFiles: candidates.filter(belongs) };
  });
}

/** Images of one series carry the time of its acquisition as fourteen digits. */
function describe(firstImage: string): string {
  const time = /(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)\d\d/.exec(firstImage);
  if (!time) return "DICOM Dataset";
  const [, year, month, day, hour, minute] = time;
  return `DICOM Dataset generated on ${month}/${day}, ${year} at ${hour}:${minute}`;
}

function makeEntry({ basename, kind, sideFiles }: Scan, hash: string, source: string): JobEntry {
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
  const copies = scans.flatMap(({ basename, kind, sideFiles }) =>
    [...sideFiles, basename].map((file) => {
      const folder = genericio.joinFilenames(source, kind);
      const [from, to] = [indir, folder].map((place) => genericio.joinFilenames(place, file));
      return genericio.copyFile(`${from}&&${to}`);
    }),
  );
  const [hashes] = await Promise.all([calculateChecksums(images), ...copies]);
  const job = {
    qivformat: "DICOMImport",
    bidsversion: "1.1.0",
    description: describe(images[0]),
    job: scans.map((scan, i) => makeEntry(scan, hashes[i], source)),
  };
  const target = genericio.joinFilenames(source, jobFile);
  await genericio.write(target, JSON.stringify(job, null, 2));
  console.log("----- output directory", source);
  return source;
}

/**
 * Copies the images and what belongs to them into folders by their kind, with a job file that lists
 * them. Always resolves: with the folder "source", or with the reason why it isn't there.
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
