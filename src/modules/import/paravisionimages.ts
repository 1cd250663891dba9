/** Writes the images of one ParaVision series, and texts about them. */
import * as genericio from "../../core/qiv_genericio.js";
import type { OpenedFile } from "../../core/qiv_genericio.js";
import { QivHeader } from "../../core/qiv_header.js";
import type { VoxelArray } from "../../core/types.js";
import { findVoxelType, swapBytes, type VoxelType } from "../../core/voxeltypes.js";
import { orientVoxels } from "../../dataobjects/imageorientation.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { dualPrint } from "./paravisionlog.js";
import { withoutBlanks, type Series, type WrittenImage } from "./paravisionseries.js";

/** Images made from reconstructed diffusion data, each with the elements that it holds. */
const diffusionGroups: Record<string, string[]> = {
  fa: ["<DTI_FA>"],
  trace: ["<DTI_TRACE>"],
  baseline: ["<DTI_A0>"],
  tensor: ["XX", "XY", "XZ", "YY", "YZ", "ZZ"].map((name) => `<DTI_D${name}>`),
  eigenvalues: ["<DTI_L1>", "<DTI_L2>", "<DTI_L3>"],
  eigenvectors: ["1X", "1Y", "1Z", "2X", "2Y", "2Z", "3X", "3Y", "3Z"].map((n) => `<DTI_L${n}>`),
};

/**
 * Steps from voxel to voxel in millimetres: a row for each world axis, a column for each voxel
 * axis.
 */
function directionRows({ orient, spa: [x, y, z] }: Series): number[][] {
  if (orient === "axial") {
    return [
      [-x, 0, 0],
      [0, y, 0],
      [0, 0, z],
    ];
  }
  if (orient === "coronal") {
    return [
      [-x, 0, 0],
      [0, 0, -z],
      [0, -y, 0],
    ];
  }
  return [
    [0, 0, z],
    [x, 0, 0],
    [0, -y, 0],
  ];
}

/**
 * Matrix from voxel indices to millimetres. The origin is the middle of the scanned volume, so that
 * all series of an animal lie on each other.
 */
function placeRows(series: Series): number[][] {
  const middle = series.dims.map((count) => (count - 1) / 2);
  return directionRows(series).map((row) => {
    const fromFirst = row.reduce((sum, step, axis) => sum + step * middle[axis], 0);
    return [...row, 0 - fromFirst];
  });
}

function countFrames({ repeats, numechos, ndir, nbval, nb0 }: Series): number {
  if (ndir > 0) return ndir * nbval + nb0;
  return repeats > 1 ? repeats : Math.max(1, Number(numechos) || 1);
}

/** Voxel type in the scanner's file. */
function storedType({ bitpix }: Series): VoxelType {
  return findVoxelType(bitpix === 32 ? "sint" : "sshort")!;
}

export function createHeader(data: Series, debug = false): QivHeader {
  const header = new QivHeader();
  header.createNIFTIHeader();
  const { struct } = header;
  const type = storedType(data);
  struct.datatype = type.code;
  struct.bitpix = 8 * type.size;
  struct.dim.splice(1, 3, ...data.dims.slice(0, 3));
  struct.pixdim.splice(1, 3, ...data.spa);
  const frames = countFrames(data);
  if (frames > 1) {
    struct.dim[0] = 4;
    struct.dim[4] = frames;
  }
  struct.qform_code = 0;
  struct.sform_code = 1;
  [struct.srow_x, struct.srow_y, struct.srow_z] = placeRows(data);
  if (debug) console.log(header.getDescription());
  return header;
}

/** The next `count` voxels of a file, in the byte order of this machine. */
async function readVoxels(file: OpenedFile, count: number, data: Series): Promise<VoxelArray> {
  const { size, array } = storedType(data);
  if (!(count * size <= file.remaining))
    throw new Error("The file 2dseq is incomplete: voxels are missing");
  const bytes = new Uint8Array(count * size);
  const read = await file.readInto(bytes);
  if (read < bytes.length) throw new Error("The file 2dseq is incomplete: voxels are missing");
  if (/big/i.test(data.byteorder ?? "")) swapBytes(bytes, size);
  return new array(bytes.buffer);
}

function makeImage(header: QivHeader, voxels: VoxelArray): QivWebImage {
  const image = new QivWebImage();
  image.takeParts(header.createHeaderRawData().data, voxels);
  return image;
}

/** Saves an image, with its voxels in the order `forceorient` if that is given. */
export async function directSaveImage(
  part_img: QivWebImage,
  part_imageoutname: string,
  forceorient?: string,
): Promise<true> {
  if (forceorient) orientVoxels(part_img.internal, part_img.voxels, forceorient);
  await part_img.save(part_imageoutname);
  const size = await genericio.getFileSize(part_imageoutname);
  dualPrint("+++++ saved image in ", part_imageoutname, ", size=", size);
  return true;
}

/**
 * Sorts echoes into frames, since the scanner stores all echoes of a slice before the next slice. A
 * series with repetitions has a frame for each repetition, which keeps the first echo only.
 */
function sortEchoes(stored: VoxelArray, voxels: VoxelArray, data: Series, echoes: number): void {
  const [x, y, slices] = data.dims;
  const area = x * y;
  const frames = voxels.length / (area * slices);
  for (let frame = 0; frame < frames; frame++) {
    for (let slice = 0; slice < slices; slice++) {
      const place = data.repeats > 1 ? (frame * slices + slice) * echoes : slice * echoes + frame;
      const values = stored.subarray(place * area, (place + 1) * area);
      voxels.set(values, (frame * slices + slice) * area);
    }
  }
}

async function readSeries(file: OpenedFile, count: number, data: Series): Promise<VoxelArray> {
  const echoes = Number(data.numechos) || 1;
  if (echoes === 1 || data.ndir > 0) return readVoxels(file, count, data);
  const whole = data.repeats > 1 ? count * echoes : count;
  // Some reconstructions combine the echoes into one.
  if (whole * (data.bitpix / 8) > file.remaining) return readVoxels(file, count, data);
  if (data.repeats > 1)
    dualPrint(`----- Only the first of ${echoes} echoes is kept in each repetition`);
  const stored = await readVoxels(file, whole, data);
  const voxels = new (storedType(data).array)(count);
  sortEchoes(stored, voxels, data, echoes);
  return voxels;
}

/** Saves a series as one image: anatomical and functional ones, also with several echoes. */
export async function saveRegularImage(data: Series, debug: boolean): Promise<void> {
  const header = createHeader(data, debug);
  const [x, y, z] = data.dims;
  const file = await genericio.open(data.originalfilename);
  let image: QivWebImage;
  try {
    image = makeImage(header, await readSeries(file, x * y * z * countFrames(data), data));
  } finally {
    await file.close();
  }
  orientVoxels(image.internal, image.voxels, data.forceorient);
  dualPrint("+++++ created image ", image.getDescription());
  const { dim, pixdim } = image.getHeader().struct;
  dualPrint("+++++ Normal Image Dimensions = ", dim.join(","), ", spa=", pixdim.join(","));
  const filename = genericio.getNormalizedFilename(`${data.basename}.nii.gz`);
  await directSaveImage(image, filename);
  data.imageDimensions = image.getDimensions();
  data.partnames = [filename];
  await saveTextFiles(data);
  dualPrint("Text files saved");
  data.written = [{ filename, dimensions: data.imageDimensions }];
}

/** All names that the files of a series may get when `baseEnding` follows their base name. */
export function listSeriesFiles(
  { basename, names, ndir, repeats }: Series,
  baseEnding: string,
): string[] {
  const isDiffusion = ndir > 0 || names[0] === "<DTI_FA>";
  const count = isDiffusion && repeats > 1 ? repeats : 0;
  const repetitions = count ? Array.from({ length: count }, (_, i) => `_${i + 1}`) : [""];
  const groups = [...Object.keys(diffusionGroups), "dti"];
  const parts = groups.flatMap((group) => repetitions.map((r) => `_${group}${r}.nii.gz`));
  return [".nii.gz", ".txt", ".dat", ...parts].map((ending) => basename + baseEnding + ending);
}

/** Writes the parts of a diffusion series, one after the other. */
class PartWriter {
  private readonly shown: string[] = [];
  private readonly written: WrittenImage[] = [];

  constructor(private readonly data: Series) {}

  async write(group: string, repetition: number, image: QivWebImage): Promise<void> {
    const { data } = this;
    const part = group + (data.repeats > 1 ? `_${repetition + 1}` : "");
    const filename = genericio.getNormalizedFilename(`${data.basename}_${part}.nii.gz`);
    await directSaveImage(image, filename, data.forceorient);
    const folder = genericio.getDirectoryName(data.originalfilename);
    const scan = genericio.getNormalizedFilename(`${folder}/../..`);
    const [place, reconstruction] = [scan, folder].map((name) => genericio.getBaseName(name));
    this.shown.push(withoutBlanks(`${part}:${place}_${reconstruction}`));
    this.written.push({ filename, dimensions: image.getDimensions() });
  }

  async finish(): Promise<void> {
    this.data.partnames = this.written.map(({ filename }) => filename);
    this.data.displaynames = this.shown;
    await saveTextFiles(this.data);
    this.data.written = this.written;
  }
}

/** Saves the maps that the scanner made of diffusion data, one image for each group of elements. */
export async function saveMultiPartReconstructedDTIFile(
  data: Series,
  debug: boolean,
): Promise<Series> {
  const [x, y, slices] = data.dims;
  const { names, repeats } = data;
  const [area, count] = [x * y, names.length];
  const file = await genericio.open(data.originalfilename);
  let stored: VoxelArray;
  try {
    stored = await readVoxels(file, area * slices * count * repeats, data);
  } finally {
    await file.close();
  }
  const [slopes, offsets] = [data.slopes, data.offset].map((list) => (list ?? []).map(Number));
  dualPrint(
    `+++++ This is Processed DTI Data ${count} slices=${slices} elements=${count}`,
    ` total=${slices * count} repeats=${repeats}, offsets=${offsets.length},${slopes.length}`,
  );

  const writer = new PartWriter(data);
  for (const [group, elements] of Object.entries(diffusionGroups)) {
    const places = elements.map((element) => names.indexOf(element));
    dualPrint(
      `+++++ Working on _${group}_ num elements=${elements.length},`,
      ` indices=${places.join(":")} names=${elements.join(",")}`,
    );
    data[`part_${group}`] = elements;
    // Leave out a map with a missing element, which would show zeros there.
    if (places.includes(-1)) continue;

    for (let repetition = 0; repetition < repeats; repetition++) {
      const header = createHeader(data, debug);
      const { struct } = header;
      struct.dim[0] = elements.length > 1 ? 4 : 3;
      struct.dim[4] = elements.length;
      [struct.datatype, struct.bitpix] = [16, 32];
      const voxels = new Float32Array(area * slices * elements.length);
      places.forEach((element, frame) => {
        for (let slice = 0; slice < slices; slice++) {
          const place = element + count * (slice + slices * repetition);
          const [slope, offset] = [slopes[place], offsets[place]];
          if (!Number.isFinite(slope) || !Number.isFinite(offset)) {
            throw new Error("visu_pars does not tell how the values of all maps are scaled");
          }
          const from = place * area;
          const to = (frame * slices + slice) * area;
          for (let v = 0; v < area; v++) voxels[to + v] = stored[from + v] * slope + offset;
        }
      });
      await writer.write(group, repetition, makeImage(header, voxels));
    }
  }
  await writer.finish();
  return data;
}

/** Saves diffusion data as they were measured, one image for each repetition. */
export async function saveMultiPartDTIFile(data: Series, debug: boolean): Promise<Series> {
  const [x, y, z] = data.dims;
  const count = x * y * z * countFrames(data);
  dualPrint("+++++ This is MultiPart DTI Data ");
  const writer = new PartWriter(data);
  const file = await genericio.open(data.originalfilename);
  try {
    for (let part = 0; part < data.repeats; part++) {
      const place = `${part + 1}/${data.repeats}, offset=${part * count}`;
      dualPrint("\n++++++ Working on part ", place);
      const voxels = await readVoxels(file, count, data);
      await writer.write("dti", part, makeImage(createHeader(data, debug), voxels));
    }
  } finally {
    await file.close();
  }
  await writer.finish();
  return data;
}

/** Fields that are too long for the text file, or of no use to its readers. */
const leftOut = ["slopes", "offset", "dwdir"];

function describe(data: Series): string {
  const lines = Object.entries(data)
    .filter(([field]) => !leftOut.includes(field))
    .map(
      ([field, value]) => `${field}: ${Array.isArray(value) ? value.join(", ") : (value ?? "")}`,
    );
  return ["#Image Header Info", ...lines, ""].join("\n");
}

/** Writes a text file about a series and, for diffusion data, one with the directions. */
export async function saveTextFiles(data: Series): Promise<void> {
  const detailsname = `${data.basename}.txt`;
  dualPrint("+++++ saving header info in ", detailsname);
  await genericio.write(detailsname, describe(data));
  data.detailsname = detailsname;
  if (!(data.ndir > 0)) return;
  const directions = Array.from({ length: data.ndir }, (_, k) => {
    return (data.dwdir ?? []).slice(3 * k, 3 * k + 3).join(" ");
  });
  const directionsname = `${data.basename}.dat`;
  dualPrint("+++++ saving directions in ", directionsname);
  await genericio.write(directionsname, [data.ndir, ...directions, ""].join("\n"));
  data.directionsname = directionsname;
}
