/** Keeps imports from overwriting files, which may be another import's or edited since. */
import * as genericio from "../../core/qiv_genericio.js";

/**
 * Equal for names that some systems take for the same file, since they ignore the case of letters.
 */
const keyOf = (file: string) => genericio.getNormalizedFilename(file).toLowerCase();

async function listFolder(folder: string): Promise<string[]> {
  const pattern = genericio.joinFilenames(genericio.escapePattern(folder), "*");
  return genericio.getMatchingFiles(pattern);
}

/** Puts an ending before the extension of a file name: brain_2.nii.gz. */
export function addEnding(file: string, ending: string): string {
  return file.replace(/(\.nii\.gz|\.[^./\\]*)?$/i, (extension) => ending + extension);
}

/**
 * Finds the first ending ("", "_2", "_3" and so on) with which none of the files exists.
 * `listFiles` returns all their paths with an ending. The files of an import share one ending, so
 * that they stay together.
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

/** Settles when the last import has written its files. */
let lastImport: Promise<unknown> = Promise.resolve();

/** Lets imports write one after the other, so that each finds the files of those before it. */
export function writeInTurn<Result>(
  write: (findEnding: FindEnding) => Promise<Result>,
): Promise<Result> {
  const result = lastImport.then(() => write(findEnding));
  lastImport = result.catch(() => {});
  return result;
}
