/**
 * Everything that scripts outside the library work with: data objects, modules, files and
 * preferences.
 */
import { getFixedLoadFileName, type FileHandle } from "../core/qiv_genericio.js";
import { fileExtension } from "../core/qiv_util.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";
import type { BaseModule } from "../modules/framework/basemodule.js";
import { findNearestName, getModule } from "../modules/moduleindex.js";

export { listModules } from "../modules/moduleindex.js";
export {
  printUserPreferences as printUserPrefs,
  setItem as setPref,
} from "../core/qivweb_userpreferences.js";
export { getenvironment as getEnvironment } from "../core/qiv_genericio.js";
export * as qivutil from "../core/qiv_util.js";
export * as genericio from "../core/qiv_genericio.js";
export { qivdate } from "../wasm/qivdate.js";
export * as userPreferences from "../core/qivweb_userpreferences.js";
export { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
export { QivWebImage } from "../dataobjects/qivweb_image.js";
export { QivWebMatrix } from "../dataobjects/qivweb_matrix.js";
export { QivWebTextObject } from "../dataobjects/qivweb_textobject.js";
export { QivWebLinearTransformation } from "../dataobjects/qivweb_lineartransformation.js";
export { QivWebGridTransformation } from "../dataobjects/qivweb_gridtransformation.js";
export { QivWebComboTransformation } from "../dataobjects/qivweb_combotransformation.js";
export { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";
export { QivWebTransformationCollection } from "../dataobjects/qivweb_transformationcollection.js";
export * as qivxformutil from "../dataobjects/qiv_transformationutil.js";
export * as qivnnutil from "../modules/networks/qiv_nnutil.js";
export { misacUtil } from "../modules/import/misacutil.js";
export { QivFileServerClient } from "../cloud/fileserver/qiv_fileserverclient.js";

/**
 * Makes a new module. For an unknown name it returns null, and the log suggests the nearest name.
 */
export function createModule(modulename: string): BaseModule | null {
  const module = getModule(modulename);
  if (!module) {
    const nearest = findNearestName(String(modulename));
    console.log(`---- There is no module ${modulename}. The nearest is ${nearest}; listModules() gives all.`); // prettier-ignore
  }
  return module;
}

/** Kind of object for each extension of a file name. All other files are taken for images. */
const typesByExtension = new Map([
  ["csv", "matrix"],
  ["txt", "matrix"],
  ["qivmatr", "matrix"],
  ["qivxform", "transformation"],
  ["grd", "transformation"],
  ["qivtxt", "text"],
  ["jsondb", "collection"],
]);

/**
 * Loads an object from a file. Its kind follows from the file name unless `objecttype` is given.
 */
export function loadObject(filename: FileHandle, objecttype?: string): Promise<QivWebDataObject> {
  const extension = fileExtension(getFixedLoadFileName(filename));
  const load = (type: string) => QivWebDataObjectCollection.loadObject(filename, type);
  // Matrices and linear transformations share this extension, but are written in different ways.
  if (!objecttype && extension === "matr")
    return load("matrix").catch(() => load("transformation"));
  return load(objecttype ?? typesByExtension.get(extension) ?? "image");
}
