/*
 * Declares the rule's type for TypeScript code that imports the JavaScript module.
 */
import type { Rule } from "eslint";

export const oneSpelling: Rule.RuleModule;
