/** What scripts outside the library work with: data objects, modules, files and preferences. */
import type { FileHandle } from "../core/qiv_genericio.js";
import type { QivWebDataObject } from "../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../dataobjects/qivweb_dataobjectcollection.js";

export { getModule as createModule } from "../modules/moduleindex.js";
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

/** An object of the kind that `objecttype` names, out of a file. */
export function loadObject(filename: FileHandle, objecttype = "image"): Promise<QivWebDataObject> {
  return QivWebDataObjectCollection.loadObject(filename, objecttype);
}
