import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** A series of a small ParaVision study. */
export interface StudySeries {
  scan: number;
  reconstruction?: number;
  /** Parameters that are added to the usual ones or replace them. Null leaves one out. */
  method?: Record<string, string | null>;
  acqp?: Record<string, string | null>;
  visu?: Record<string, string | null>;
  size?: number[];
  /** The stored values, x fastest. */
  voxels: Int16Array | Int32Array;
  isBigEndian?: boolean;
  /** Set for reconstructed data. */
  hasReco?: boolean;
  subject?: string;
}

/** A value as parameter files have it: a list stands on the line below its length. */
export const list = (...values: (string | number)[]) => `( ${values.length} )\n${values.join(" ")}`;

function parameterText(parameters: Record<string, string | null>): string {
  const lines = Object.entries(parameters)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => `##$${name}=${value}`);
  return ["##TITLE=Parameter List", "$$ a comment", ...lines, "$$ the end", "##END=", ""].join(
    "\n",
  );
}

function writeSeries(folder: string, series: StudySeries): void {
  const { scan, reconstruction = 1, size = [4, 3, 2], voxels, isBigEndian = false } = series;
  const place = join(folder, String(scan), "pdata", String(reconstruction));
  mkdirSync(place, { recursive: true });
  const bits = 8 * voxels.BYTES_PER_ELEMENT;
  const method = {
    Method: "<Bruker:FLASH>",
    PVM_SpatDimEnum: "3D",
    PVM_SPackArrSliceOrient: list("axial"),
    ...series.method,
  };
  const visu = {
    VisuCoreWordType: `_${bits}BIT_SGN_INT`,
    VisuCoreByteOrder: isBigEndian ? "bigEndian" : "littleEndian",
    VisuCoreSize: list(...size),
    VisuCoreExtent: list(...size.map((count) => count / 2)),
    VisuCoreUnits: `( ${size.length}, 65 )\n${size.map(() => "<mm>").join(" ")}`,
    ...series.visu,
  };
  const scanFolder = join(folder, String(scan));
  writeFileSync(join(scanFolder, "method"), parameterText(method));
  writeFileSync(
    join(scanFolder, "acqp"),
    parameterText({ ACQ_slice_thick: "0.5", ...series.acqp }),
  );
  const subject = series.subject ? `( 65 )\n<${series.subject}>` : null;
  writeFileSync(join(scanFolder, "visu_pars"), parameterText({ VisuSubjectId: subject }));
  writeFileSync(join(place, "visu_pars"), parameterText(visu));
  if (series.hasReco) writeFileSync(join(place, "reco"), parameterText({}));
  const bytes = Buffer.from(voxels.slice().buffer);
  if (isBigEndian) {
    if (bits === 16) bytes.swap16();
    else bytes.swap32();
  }
  writeFileSync(join(place, "2dseq"), bytes);
}

/** Writes a study as the scanner leaves it. */
export function writeStudy(folder: string, series: StudySeries[]): void {
  for (const one of series) writeSeries(folder, one);
}

/** Values that count up from 1. */
export function counting(count: number, array: typeof Int16Array | typeof Int32Array = Int16Array) {
  return new array(count).map((_, i) => i + 1);
}
