import { join, relative } from "node:path";
import ts from "typescript";
import { programRule } from "./programrule.mjs";

/** Members that the browser calls. */
const calledByPages = ["connectedCallback", "disconnectedCallback"];

const { Private, Protected, Override, Export } = ts.ModifierFlags;

/**
 * Whether a declaration, or the class around it, is marked with @public, so that scripts may use
 * it.
 */
function isForScripts(node) {
  // One comment is enough for all overloads of a function.
  const declarations = ts.isFunctionDeclaration(node)
    ? node.parent.statements.filter(({ name }) => name?.text === node.name.text)
    : [node];
  return declarations.flatMap(ts.getJSDocTags).some(({ tagName }) => tagName.text === "public");
}

function* membersOf(node) {
  const fields = node.members
    .filter(ts.isConstructorDeclaration)
    .flatMap(({ parameters }) => parameters.filter(({ modifiers }) => modifiers));
  for (const member of [...node.members, ...fields]) {
    const isHidden = ts.getCombinedModifierFlags(member) & (Private | Protected | Override);
    if (!isHidden && member.name) yield member;
  }
}

/** The names that other files can use: exports, and public members of classes. */
function* offersOf(file) {
  for (const statement of file.statements) {
    if (isForScripts(statement)) continue;
    if (ts.isClassDeclaration(statement)) yield* membersOf(statement);
    if (!(ts.getCombinedModifierFlags(statement) & Export)) continue;
    if (ts.isVariableStatement(statement)) yield* statement.declarationList.declarations;
    else if (statement.name) yield statement;
  }
}

/** Adds the names that are used below a node, but not those that it only declares or passes on. */
function collectUses(node, uses) {
  if (ts.isStringLiteralLike(node)) uses.add(node.text);
  if (ts.isIdentifier(node)) {
    const { parent } = node;
    const isDeclared =
      parent.name === node &&
      !ts.isPropertyAccessExpression(parent) &&
      !ts.isBindingElement(parent) &&
      !ts.isImportSpecifier(parent) &&
      !ts.isShorthandPropertyAssignment(parent);
    if (!isDeclared) uses.add(node.text);
  }
  ts.forEachChild(node, (child) => collectUses(child, uses));
}

/** Whether a file belongs to the program. Uses in tests, tools and benchmarks don't count. */
function isProgram({ fileName }) {
  const path = relative(join(import.meta.dirname, "../.."), fileName);
  return !/\.test\.ts$|^(test|tools|bench|dovozavadi.test)\b/.test(path);
}

function collectAllUses(files) {
  const uses = new Set(calledByPages);
  for (const file of files.filter(isProgram)) collectUses(file, uses);
  return uses;
}

/**
 * Reports exports and public members that the program doesn't use, unless they are marked for
 * scripts.
 */
export const unusedNames = programRule(collectAllUses, function* (uses, file) {
  for (const offer of offersOf(file)) {
    const { name } = offer;
    if (!ts.isIdentifier(name) || uses.has(name.text) || isForScripts(offer)) continue;
    yield [
      name,
      `The program doesn't use "${name.text}". List it where others of its kind are listed, remove it, or mark it with @public for scripts.`,
    ];
  }
});
