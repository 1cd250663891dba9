import { crc32, deflateSync } from "node:zlib";

export interface Picture {
  width: number;
  height: number;
  /**
   * One byte for each pixel, which is a grey level or an index of the palette, or three bytes for
   * its colour.
   */
  pixels: Uint8Array;
  /** Red, green and blue of each colour in the palette. */
  palette?: Uint8Array;
}

function makeChunk(name: string, content: Uint8Array): Buffer {
  const chunk = Buffer.alloc(content.length + 12);
  chunk.writeUInt32BE(content.length);
  chunk.write(name, 4, "latin1");
  chunk.set(content, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), chunk.length - 4);
  return chunk;
}

/**
 * Encodes a picture as a PNG file. Lines are stored as differences from the line above, which suits
 * smooth pictures.
 */
export function encodePNG({ width, height, pixels, palette }: Picture): Uint8Array {
  const lineLength = pixels.length / height;
  const pixelKind = palette ? 3 : lineLength === width ? 0 : 2;
  const filter = palette ? 0 : 2;
  const lines = new Uint8Array(height * (lineLength + 1));
  for (let line = 0; line < height; line++) {
    const start = line * lineLength;
    const target = line * (lineLength + 1);
    lines[target] = filter;
    for (let i = 0; i < lineLength; i++) {
      const above = filter && line > 0 ? pixels[start + i - lineLength] : 0;
      lines[target + 1 + i] = pixels[start + i] - above;
    }
  }
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, pixelKind, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    makeChunk("IHDR", header),
    ...(palette ? [makeChunk("PLTE", palette)] : []),
    makeChunk("IDAT", deflateSync(lines, { level: 9 })),
    makeChunk("IEND", new Uint8Array(0)),
  ]);
}
