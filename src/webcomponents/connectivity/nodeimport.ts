/** Makes node definitions from other kinds of files, and asks for their description. */
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as util from "../../core/qiv_util.js";
import { reasonText } from "../../core/reasontext.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { mapVoxels } from "../../dataobjects/voxelmapping.js";
import { objectionToLabels } from "../../algorithms/connectivity/nodecreation.js";
import { QivParcellation } from "../../algorithms/connectivity/qiv_parcellation.js";
import type { TextFile } from "./connectivitydata.js";

const nodeFileFilters = [{ name: "JSON formatted Node definition file", extensions: ["parc"] }];

/** Reads the atlas that gives the codes of all places in the brain, such as those of lobes. */
async function readAtlas(): Promise<QivWebImage> {
  const atlas = new QivWebImage();
  try {
    await atlas.load(`${webutil.getWebPageImagePath()}/Reorder_Atlas.nii.gz`, "RAS");
    return atlas;
  } catch (error) {
    console.log("---- No atlas", error);
    throw new Error("Failed to read internal atlas file. Something is wrong here.");
  }
}

function askForDescription(): Promise<string | null> {
  const question = "Please enter a description of the node definition file";
  return webutil.promptDialog(question, "Unknown");
}

/** Makes nodes at the points that a text file lists. Gives null if the user cancels. */
export async function importPoints(file: FileHandle): Promise<TextFile | null> {
  const { data, filename } = await genericio.read(file);
  try {
    util.parseMatrix(data, filename, false, 3);
  } catch (error) {
    throw new Error(
      `Failed to parse file ${filename} it does not have 3 columns or something else is wrong. (${reasonText(error)})`,
    );
  }
  const atlas = await readAtlas();
  const description = await askForDescription();
  if (description === null) return null;
  const nodes = new QivParcellation();
  const text = nodes.createParcellationFromText(data, filename, atlas, description);
  return { text: `${text}\n`, filename: `${filename}.parc` };
}

/**
 * Makes nodes at the regions of a label image. Without a description it asks for one, and gives
 * null if the user cancels.
 */
export async function importRegions(
  image: QivWebImage,
  givenDescription?: string,
): Promise<TextFile | null> {
  const objection = objectionToLabels(image);
  if (objection) throw new Error(objection);
  const atlas = await readAtlas();
  if (!mapVoxels(image, atlas).isVoxelOnVoxel()) {
    const warning =
      `By its header, ${image.getFilename()} doesn't lie on the brain template. The nodes are made ` +
      "as if it did. Check their places.";
    webutil.createAlert(warning, true);
  }
  const description = givenDescription ?? (await askForDescription());
  if (description === null) return null;
  const text = new QivParcellation().createParcellationFromImage(image, atlas, description);
  const name = image.getFilename();
  const filename = `${name.endsWith(".nii.gz") ? name.slice(0, -".nii.gz".length) : name}.parc`;
  return { text: `${text}\n`, filename };
}

export async function saveNodes({ text, filename }: TextFile): Promise<void> {
  const title = "File to save node definition in";
  try {
    await genericio.write({ filename, title, filters: nodeFileFilters }, text);
  } catch (error) {
    webutil.createAlert(`Failed to save ${filename} (${reasonText(error)})`, true);
  }
}
