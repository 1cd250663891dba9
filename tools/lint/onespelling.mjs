import ts from "typescript";

/**
 * Names that exist in two spellings and have to stay: scripts call them, files store them, or others
 * have named them. Everywhere else a name of several words is written in camel case.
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

/** How a name is written within others: `MNIPoint` and `mniPoint` are one. */
function spellingOf(name) {
  return name
    .replace(/^[#_]+/, "")
    .replace(/^[A-Z]+(?![a-z])|^[A-Z]/, (capitals) => capitals.toLowerCase());
}

/** Calls back for every name that a file declares, not for those that it uses or passes on. */
function forEachDeclaredName(node, callback) {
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
  if (isDeclared) callback(name);
  ts.forEachChild(node, (child) => forEachDeclaredName(child, callback));
}

/** For each program where a spelling first stands, by its letters in lower case. */
const known = new WeakMap();

function spellingsIn(program) {
  let spellings = known.get(program);
  if (spellings) return spellings;
  spellings = new Map();
  known.set(program, spellings);
  for (const file of program.getSourceFiles()) {
    if (file.isDeclarationFile) continue;
    forEachDeclaredName(file, ({ text }) => {
      const spelling = spellingOf(text);
      const letters = spelling.toLowerCase();
      if (!spellings.has(letters)) spellings.set(letters, new Set());
      spellings.get(letters).add(spelling);
    });
  }
  return spellings;
}

/** Finds names that differ from others only by their capitals, in whatever file these stand. */
export const oneSpelling = {
  meta: { type: "suggestion", schema: [] },
  create(context) {
    const { program, esTreeNodeToTSNodeMap } = context.sourceCode.parserServices;
    return {
      Program(node) {
        const spellings = spellingsIn(program);
        forEachDeclaredName(esTreeNodeToTSNodeMap.get(node), (name) => {
          const spelling = spellingOf(name.text);
          const letters = spelling.toLowerCase();
          const others = [...spellings.get(letters)].filter((other) => other !== spelling);
          if (others.length === 0 || fixedNames.has(letters)) return;
          context.report({
            loc: context.sourceCode.getLocFromIndex(name.getStart()),
            message: `"${name.text}" is also written "${others.join('", "')}". Choose one, or another word.`,
          });
        });
      },
    };
  },
};
