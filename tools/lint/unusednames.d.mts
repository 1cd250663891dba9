/*
 * Types the ESLint rule unusedNames for TypeScript code that imports it.
 */
import type { Rule } from "eslint";

export const unusedNames: Rule.RuleModule;
