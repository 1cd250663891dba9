import ts from "typescript";
import { programRule } from "./programrule.mjs";

/**
 * Names that exist in two spellings and can't be changed: scripts call them, files contain them, or
 * other software has defined them. Everywhere else, names of several words are written in camel
 * case.
 */
const fixedNames = new Set([
  // Members of elements and of the objects that scripts work with.
  ...["clientid", "colormapcontrollerpayload", "creategui", "getdimensions", "getenvironment"],
  ...["getimage", "getimagesize", "getmmcoordinates", "getmode", "getviewer", "handleresize"],
  ...["layoutcontroller", "legacyserialize", "mouseobserver", "orthoviewer", "parsematrix"],
  ...["setimage", "showimage", "snapshotcontroller", "undostack", "updatedisplay", "updategui"],
  ...["updatetransferfunctions", "volumerendering"],
  // Stored states.
  ...["isopen", "negmatrix", "posmatrix"],
  // Options of the drives' own dialogs.
  ...["filename", "multiselect"],
]);

/**
 * The spelling of a name without leading underscores and capitals, so that `MNIPoint` and
 * `mniPoint` are the same.
 */
function spellingOf(name) {
  return name
    .replace(/^[#_]+/, "")
    .replace(/^[A-Z]+(?![a-z])|^[A-Z]/, (capitals) => capitals.toLowerCase());
}

/** All names that a file declares, but not those that it only uses or passes on. */
function* declaredNames(node) {
  const { name } = node;
  const isDeclared =
    name &&
    (ts.isIdentifier(name) || ts.isPrivateIdentifier(name)) &&
    !ts.isPropertyAccessExpression(node) &&
    !ts.isPropertyAssignment(node) &&
    !ts.isShorthandPropertyAssignment(node) &&
    !ts.isExportSpecifier(node) &&
    !ts.isNamespaceExport(node) &&
    !ts.isImportSpecifier(node) &&
    !ts.isMetaProperty(node);
  if (isDeclared) yield name;
  const children = [];
  ts.forEachChild(node, (child) => void children.push(child));
  for (const child of children) yield* declaredNames(child);
}

/** All spellings of each name. The key is the name in lower case. */
function collectSpellings(files) {
  const spellings = new Map();
  for (const { text } of files.flatMap((file) => [...declaredNames(file)])) {
    const spelling = spellingOf(text);
    const letters = spelling.toLowerCase();
    if (!spellings.has(letters)) spellings.set(letters, new Set());
    spellings.get(letters).add(spelling);
  }
  return spellings;
}

/** Reports names that differ from others only by their capitals, also across files. */
export const oneSpelling = programRule(collectSpellings, function* (spellings, file) {
  for (const name of declaredNames(file)) {
    const spelling = spellingOf(name.text);
    const letters = spelling.toLowerCase();
    const others = [...spellings.get(letters)].filter((other) => other !== spelling);
    if (others.length === 0 || fixedNames.has(letters)) continue;
    const written = others.join('", "');
    yield [name, `"${name.text}" is also written "${written}". Choose one, or another word.`];
  }
});
