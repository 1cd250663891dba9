/**
 * Types the check of a version against a range for TypeScript code.
 */
export function isVersionIn(range: string, version: string): boolean;
