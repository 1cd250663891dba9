/** Lets no import write over a file: another import's, or one that somebody has edited since. */
import * as genericio from "../../core/qiv_genericio.js";

/** Some systems take names that differ only in the case of their letters for the same. */
const keyOf = (file: string) => genericio.getNormalizedFilename(file).toLowerCase();

async function listFolder(folder: string): Promise<string[]> {
  const pattern = genericio.joinFilenames(genericio.escapePattern(folder), "*");
  return genericio.getMatchingFiles(pattern);
}

/** Puts an ending behind the name of an image, or of a file that belongs to it. */
export function addEnding(file: string, ending: string): string {
  return file.replace(/(\.nii\.gz|\.[^./\\]*)?$/i, (extension) => ending + extension);
}

/**
 * Gives the first ending, "", "_2" or "_3", with which there are none of the files. `listFiles` gives
 * their whole names with an ending; by sharing it the files of an import keep together.
 */
type FindEnding = (listFiles: (ending: string) => string[]) => Promise<string>;

const findEnding: FindEnding = async (listFiles) => {
  const folders = new Set(listFiles("").map((file) => genericio.getDirectoryName(file)));
  const present = new Set<string>();
  for (const folder of folders) {
    for (const file of await listFolder(folder)) present.add(keyOf(file));
  }
  const isTaken = (ending: string) => listFiles(ending).some((file) => present.has(keyOf(file)));
  let ending = "";
  for (let number = 2; isTaken(ending); number++) ending = `_${number}`;
  return ending;
};

/** Settles when no import writes any more. */
let lastImport: Promise<unknown> = Promise.resolve();

/** Lets one import write after the other, so that each one finds the files of those before it. */
export function writeInTurn<Result>(
  write: (findEnding: FindEnding) => Promise<Result>,
): Promise<Result> {
  const result = lastImport.then(() => write(findEnding));
  lastImport = result.catch(() => {});
  return result;
}
