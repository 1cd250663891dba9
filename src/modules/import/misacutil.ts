/** Averages the images of a converted ParaVision study, and corrects its series for motion. */
import * as genericio from "../../core/qiv_genericio.js";
import type { VoxelArray } from "../../core/types.js";
import { deriveImage } from "../../dataobjects/derivedimage.js";
import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { imageExtractFrame } from "../../algorithms/filters/frameextraction.js";
import { runTask } from "../framework/tasks.js";
import { LinearRegistrationModule } from "../registration/linearregistration.js";
import { MotionCorrectionModule } from "../series/motioncorrection.js";
import { isAbsolute, jobFormat, readEntries, type JobEntry } from "./paravisionjob.js";

/**
 * The averages and the transformation between them. `outnamelist` holds their file names and
 * `names` their names in lists, in the same order.
 */
export interface Averages {
  objlist: QivWebDataObject[];
  outnamelist: string[];
  names: string[];
}

/** Folder that the file names in a job start from, until another call sets it. */
let globaldir = "";
/** Start of the path of every file that is written. */
let outfilename = "";

function registerRigidly(reference: QivWebImage, target: QivWebImage, doreslice: boolean) {
  const parameters = { mode: "Rigid", debug: false, doreslice };
  const module = new LinearRegistrationModule();
  return runTask({ module, inputs: { reference, target }, parameters });
}

/**
 * The mean of `count` images, each registered to the first. They are loaded one after the other,
 * since several large ones would not fit into memory.
 */
async function average(
  count: number,
  getImage: (index: number) => Promise<QivWebImage>,
): Promise<QivWebImage> {
  if (count === 0) throw new Error("There is no image to average.");
  const first = await getImage(0);
  const isSeries = first.getDimensions()[3] > 1;
  const reference = isSeries ? imageExtractFrame(first, 0) : first;
  const output = deriveImage(reference);
  const sum: VoxelArray = new Float64Array(reference.voxels);
  for (let index = 1; index < count; index++) {
    const outputs = await registerRigidly(reference, await getImage(index), true);
    const { voxels } = outputs.resliced as QivWebImage;
    for (let v = 0; v < sum.length; v++) sum[v] += voxels[v];
  }
  for (let v = 0; v < sum.length; v++) sum[v] /= count;
  output.voxels.set(sum);
  return output;
}

function loadEntry({ filename }: JobEntry): () => Promise<QivWebImage> {
  const path = isAbsolute(filename) ? filename : genericio.joinFilenames(globaldir, filename);
  return async () => {
    const image = new QivWebImage();
    await image.load(path);
    return image;
  };
}

function setGlobalPaths(inpfilename: string, prefix: string): void {
  globaldir = genericio.getDirectoryName(genericio.getNormalizedFilename(inpfilename));
  outfilename = prefix;
}

async function loadJob(f: string): Promise<JobEntry[]> {
  const { data } = await genericio.readJSON(f, jobFormat);
  return readEntries(data);
}

function getItemsWithTag(lst: JobEntry[], tag: string): JobEntry[] {
  return lst.filter((entry) => entry.tag === tag);
}

function loadList(lst: JobEntry[]): Promise<QivWebImage[]> {
  return Promise.all(lst.map((entry) => loadEntry(entry)()));
}

function fuseImages(images: QivWebImage[]): Promise<QivWebImage> {
  return average(images.length, async (index) => images[index]);
}

async function averageImages(origlist: JobEntry[], name: string): Promise<QivWebImage> {
  const loaders = getItemsWithTag(origlist, name).map(loadEntry);
  if (loaders.length === 0) throw new Error(`No image has the tag ${name}.`);
  return average(loaders.length, (index) => loaders[index]());
}

/** The transformation from the first image, the reference, to the second. */
async function registerAverageImages(
  image1: QivWebImage,
  image2: QivWebImage,
): Promise<QivWebBaseTransformation> {
  const { output } = await registerRigidly(image1, image2, false);
  return output as QivWebBaseTransformation;
}

/** Corrects the first series with the tag "EPI" and saves it. */
async function motionCorrectImages(
  origlist: JobEntry[],
  folder: string | null = null,
): Promise<void> {
  globaldir = folder ?? globaldir;
  const [series] = getItemsWithTag(origlist, "EPI");
  if (!series) throw new Error("No image has the tag EPI.");
  const image = await loadEntry(series)();
  const parameters = {
    debug: false,
    levels: 1,
    steps: 1,
    resolution: 2.0,
    iterations: 1,
    doreslice: true,
  };
  const inputs = { reference: image, target: image };
  const { resliced } = await runTask({ module: new MotionCorrectionModule(), inputs, parameters });
  const name = genericio.getBaseName(series.filename).replace(/\.[^.]*$/, "");
  await (resliced as QivWebImage).save(`${outfilename}_${name}_mot.nii.gz`);
}

/** Averages the anatomical images in 3D and in 2D, and registers the second average to the first. */
async function createAverageAnatomical(obj: JobEntry[], prefix: string): Promise<Averages> {
  setGlobalPaths(prefix, prefix);
  return average3Dand2D(obj);
}

async function average3Dand2D(obj: JobEntry[]): Promise<Averages> {
  const tags = ["3DAnatomical", "2DAnatomical"];
  const [volume, slices] = [await averageImages(obj, tags[0]), await averageImages(obj, tags[1])];
  const names = tags.map((tag) => `${outfilename}_average_${tag.toLowerCase()}.nii.gz`);
  return {
    objlist: [volume, slices, await registerAverageImages(volume, slices)],
    outnamelist: [...names, `${outfilename}_3danat_2danat.matr`],
    names: ["Average3D", "Average2D", "Map3Dto2D"],
  };
}

/**
 * Processes the images of a job file: "motion" corrects a series, any other mode makes the
 * averages.
 */
async function mainFunction(
  inpfilename: string,
  prefix: string,
  opmode = "anatomical",
): Promise<Averages | string> {
  setGlobalPaths(inpfilename, prefix);
  const job = await loadJob(inpfilename);
  if (opmode !== "motion") return average3Dand2D(job);
  await motionCorrectImages(job);
  return `Done ${opmode}`;
}

export const misacUtil = {
  loadJob,
  getItemsWithTag,
  loadList,
  fuseImages,
  averageImages,
  registerAverageImages,
  motionCorrectImages,
  createAverageAnatomical,
  setGlobalPaths,
  mainFunction,
};
