/**
 * Types the generator of the glyph styles for TypeScript code.
 */
export function makeGlyphs(): string;
