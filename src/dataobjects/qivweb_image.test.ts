/*
 * Checks images from loading to saving: voxel order and affines against recorded readings of
 * fixture files, refusal of broken files, creation and cloning, comparison, and transfer as
 * records or library blocks. Most tests go through a whole round trip and compare hash, affine and
 * comments, since a fault in one direction alone then shows. The tests share a temporary folder
 * and a silenced `console.log`, both set up before the first test and undone after the last.
 * Broken files are made by cutting or patching the bytes of a sound one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { gunzipSync, gzipSync } from "node:zlib";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { startLibrary } from "../../dovozavadi/test/library.js";
import { packStructure } from "../core/qiv_wasmutils.js";
import { QivWebImage, type CreateOptions } from "./qivweb_image.js";
import { QivWebMatrix } from "./qivweb_matrix.js";

const fixtures = fileURLToPath(new URL("../../test/fixtures/images/", import.meta.url));

interface Expected {
  orientation: string;
  type: string;
  spacing: number[];
  comments: unknown[];
  /** How another program reads the file, in the stored order and in others. */
  orders: Record<string, { dimensions: number[]; affine: number[]; sha256: string }>;
}
/**
 * The keys are the names of the fixture files, and `describe.each` below makes one group of tests
 * from each.
 */
const expected = JSON.parse(readFileSync(join(fixtures, "expected.json"), "utf8")) as Record<
  string,
  Expected
>;

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "qivimage"));
  // Keeps the output quiet but still records the calls; the test with the signed address searches
  // them afterwards.
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterAll(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

async function load(file: string, orientation = "None"): Promise<QivWebImage> {
  const image = new QivWebImage();
  await image.load(file, orientation);
  return image;
}

/**
 * Unpacks packed fixtures, so that tests can cut or patch the plain NIfTI bytes at known offsets.
 */
function fixture(name: string): Buffer {
  const bytes = readFileSync(join(fixtures, name));
  return name.endsWith(".gz") ? gunzipSync(bytes) : bytes;
}

/** The rows of the matrix from voxel indices to millimetres. */
function affineOf(image: QivWebImage): number[] {
  const matrix = image.getOrientation().IJKToRAS!;
  // The matrix is stored column by column, so the element at `row` and `column` is at `row + 4 *
  // column`. The result has twelve numbers, row by row, without the constant last row.
  return [0, 1, 2].flatMap((row) => [0, 1, 2, 3].map((column) => matrix[row + 4 * column]));
}

/** Quaternions of 32-bit numbers are exact to some micrometres. */
function expectNear(values: ArrayLike<number>, wanted: number[], tolerance = 2e-3) {
  // The loop runs over `wanted` alone, so extra values would go unnoticed without this check. A
  // NaN fails the comparison in the loop.
  expect(values.length).toBe(wanted.length);
  wanted.forEach((value, i) => expect(Math.abs(values[i] - value)).toBeLessThan(tolerance));
}

describe.each(Object.keys(expected))("%s", (name) => {
  const { orientation, type, spacing, comments, orders } = expected[name];

  test("loads as another program reads it, in every order", async () => {
    for (const [request, { dimensions, affine, sha256 }] of Object.entries(orders)) {
      const image = await load(join(fixtures, name), request);
      expect(image.getDimensions()).toEqual(dimensions);
      expect(image.getDataType()).toBe(type);
      expect(image.computeHash()).toBe(sha256);
      expectNear(affineOf(image), affine);
      // Nothing is reordered in these two cases, so the comments must equal those of the file,
      // with no operation added.
      if (request === "None" || request === orientation) {
        expect(image.getOrientationName()).toBe(orientation);
        // The spacing comes rounded to three decimals, which can shift it by up to 0.0005, as from
        // 0.9375 to 0.938.
        expectNear(image.getSpacing().slice(0, 3), spacing, 0.0006);
        expect(image.getCommentList()).toEqual(comments);
      } else {
        expect(image.getOrientationName()).toBe(request);
        const saved = new QivWebImage();
        // Reading with "None" takes the order as stored, so this shows that the new order was
        // really written to the header and isn't just held in memory.
        saved.parseNII(image.serializeToNII(), "None");
        expect(saved.getOrientationName()).toBe(request);
        expectNear(affineOf(saved), affine);
        const [last] = image.getCommentList().slice(-1);
        expect(last).toEqual({ Operation: expect.stringContaining(`reoriented to ${request} `) });
      }
    }
  });

  test("comes back from a save unchanged", async () => {
    const image = await load(join(fixtures, name));
    const copy = join(folder, `${name}.nii.gz`);
    await image.save(copy);
    const again = await load(copy);
    expect(again.computeHash()).toBe(image.computeHash());
    expect(again.getCommentList()).toEqual(comments);
    expect(affineOf(again)).toEqual(affineOf(image));
    expect(again.getSpacing()).toEqual(image.getSpacing());
    // Sets `vox_offset` and `blank` to 0 on both sides, which leaves these two out of the
    // comparison while all other header fields have to match.
    const fields = (header = image.getHeader()) => ({ ...header.struct, vox_offset: 0, blank: 0 });
    expect(fields(again.getHeader())).toEqual(fields());
    // The scale factor stays in the header. Together with the equal hash this shows that saving
    // neither applies it to the voxels nor resets it.
    expect(again.getHeader().struct.scl_slope).toBe(2);
  });
});

describe("files that can't be right", () => {
  const sane = fixture("sshort-little-tilted-sagittal.nii.gz");
  // Copies first, because all rows share `sane`, then writes 16-bit values from a byte offset,
  // which must be even. Bytes 40 to 55 hold the dimensions, 70 the data type, 80 the first spacing
  // and 108 the start of the voxels. Writing a 0 and 0x7fc0 at 108 makes the little-endian float
  // 0x7fc00000, which is NaN.
  const field = (offset: number, ...values: number[]) => {
    const bytes = new Uint8Array(sane);
    new Int16Array(bytes.buffer, offset, values.length).set(values);
    return bytes;
  };

  // The name matters as much as the bytes: the same sound data fail when the ending wrongly says
  // packed or not packed. The terabyte rows claim 30000 * 30000 * 600 voxels of two bytes, about
  // 1.08e12 bytes for one frame, and must be refused for lack of data instead of being allocated.
  test.each([
    ["empty.nii", new Uint8Array(0), "too short"],
    ["cut in its header.nii", sane.subarray(0, 200), "too short"],
    ["cut in its extensions.nii", sane.subarray(0, 380), "ends inside its header"],
    ["cut in its voxels.nii", sane.subarray(0, -1), "ends inside its voxels"],
    ["cut and packed.nii.gz", gzipSync(sane.subarray(0, -1)), "ends inside its voxels"],
    ["packed and cut.nii.gz", gzipSync(sane).subarray(0, -40), "Failed to load"],
    ["packed all the same.nii", gzipSync(sane), "is packed"],
    ["not packed.nii.gz", sane, "Failed to load"],
    ["text.nii", Buffer.from("no image at all ".repeat(100)), "not a NIfTI file"],
    ["a little text.nii", Buffer.from("no image at all"), "not a NIfTI file"],
    ["a terabyte.nii", field(42, 30000, 30000, 600), "ends inside its voxels"],
    ["a packed terabyte.nii.gz", gzipSync(field(42, 30000, 30000, 600)), "ends inside its voxels"],
    ["colours.nii", field(70, 128), "The image holds colours, which can't be read."],
    ["long labels.nii", field(70, 1024), "holds 64-bit integers"],
    ["something new.nii", field(70, 7), "holds voxels of an unknown type (7)"],
    ["no voxels across.nii", field(42, 0), "no voxels along axis 1"],
    ["six axes.nii", field(40, 6, 5, 2, 3, 1, 1, 4), "more than five dimensions"],
    ["voxels at NaN.nii", field(108, 0, 0x7fc0), "where the voxels begin"],
    ["voxels at 0.nii", field(108, 0, 0), "where the voxels begin"],
    ["voxels behind a gigabyte.nii", field(108, 0, 0x4e80), "where the voxels begin"],
    ["no slices.nii", field(46, 0), "no voxels along axis 3"],
    ["endless spacing.nii", field(80, 0, 0x7f80), "spacing of Infinity"],
    ["lies nowhere.nii", field(282, 0x7fc0), "where the voxels lie"],
    ["second version.nii", field(0, 540, 0), "This is a NIfTI-2 file"],
    ["half of a pair.nii", field(344, 0x696e, 0x31).subarray(0, 348), "one file of a pair"],
    ["half of a pair.img", new Uint8Array(5000), "one file of a pair"],
  ])("%s gives a clear error and leaves the image as it was", async (name, bytes, message) => {
    // Starts from a sound image, so that a load which fails halfway would show as a changed
    // description or hash.
    const image = await load(join(fixtures, "uchar-little-lps.nii"));
    const before = [image.getDescription(), image.computeHash()];
    const path = join(folder, name);
    writeFileSync(path, bytes);
    const failure = image.load(path);
    await expect(failure).rejects.toThrow(message);
    // The error must name the file as well as the cause.
    await expect(failure).rejects.toThrow(name);
    expect([image.getDescription(), image.computeHash()]).toEqual(before);
  });
});

test("a signed web address loads and leaves no password behind", async () => {
  const packed = gzipSync(fixture("uchar-little-lps.nii"));
  const server = createServer((_, response) => response.end(packed));
  // Port 0 lets the system pick a free one, so parallel runs don't collide.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  // The query contains a slash and dots on purpose: a name cut from the last slash of the whole
  // address would be `x.y&b=c`.
  const image = await load(`http://127.0.0.1:${port}/scans/a.nii.gz?key=secret/x.y&b=c`, "RAS");
  server.close();
  expect(image.getFilename()).toBe("a.nii.gz");
  // In the expected text " re" follows the path directly, so no part of the query can stand
  // between them.
  expect(image.getCommentList()).toEqual([
    { Operation: expect.stringContaining("/scans/a.nii.gz re") },
  ]);
  // The comments are stored in the saved file too, so its bytes are searched and not just the
  // image's fields.
  expect(Buffer.from(image.serializeToNII()).includes("secret")).toBe(false);
  expect(JSON.stringify(vi.mocked(console.log).mock.calls)).not.toContain("secret");
});

test("microscope files become images whose history says so", async () => {
  const microscope = fileURLToPath(new URL("../../test/fixtures/microscope/", import.meta.url));
  const pages = await load(`${microscope}three-pages.tif`, "RAS");
  // The three pages become three frames, the fourth dimension, and not three slices.
  expect(pages.getDescription()).toContain(
    "dim=4,3,1,3,1, sp=0.5,0.25,1,1,1 orient=RAS type=ushort",
  );
  const single = new QivWebImage();
  single.parseSingleFrameTIFF(readFileSync(`${microscope}three-pages.tif`), "one.tif", "None");
  // The same file read as a single frame gives just one page.
  expect(single.getDimensions()).toEqual([4, 3, 1, 1, 1]);
  expect(single.getCommentList()).toEqual(["loaded from one.tif forceorient=None"]);

  // The ending is in capitals to check that case doesn't matter when the format is chosen.
  const path = join(folder, "fish.NRRD");
  const fields = "type: uint8\ndimension: 3\nsizes: 3 2 2\nencoding: raw";
  const directions = "space directions: (0.5,0,0) (0,0.7,0) (0,0,2)";
  writeFileSync(path, `NRRD0004\n${fields}\n${directions}\n\nabcdefghijkl`);
  const fish = await load(path, "RAS");
  expect(fish.getDescription()).toContain("dim=2,3,2,1,1, sp=0.5,0.7,2,1,1 orient=RAS type=uchar");
  // The letters make the reordering visible. The file holds 3 by 2 by 2 voxels with abc as its
  // first row. The result starts with j and g, which both lie in the file's second slice, so its
  // first axis runs backwards along the file's second axis.
  expect(Buffer.from(fish.getRawData()!).toString()).toBe("jgkhlidaebfc");

  for (const image of [pages, fish]) {
    const again = new QivWebImage();
    again.parseNII(image.serializeToNII(), "None");
    expect(again.computeHash()).toBe(image.computeHash());
    expect(again.getCommentList()).toEqual(image.getCommentList());
    expect(again.getCommentList()[0]).toEqual({ Import: expect.stringContaining("read from") });
  }
});

test("the order in which slices were taken goes with their axis", () => {
  const image = new QivWebImage();
  image.createImage({ dimensions: [4, 5, 6] });
  const { struct } = image.getHeader();
  // Sagittal slices from right to left: frequency along i, phase along j, slices along k.
  Object.assign(struct, {
    ...{ srow_x: [0, 0, -1, 0], srow_y: [1, 0, 0, 0], srow_z: [0, 1, 0, 0] },
    ...{ dim_info: 1 | (2 << 2) | (3 << 4), slice_code: 3, slice_start: 1, slice_end: 5 },
  });
  const turned = new QivWebImage();
  turned.parseNII(image.serializeToNII(), "RAS");
  // World x is -k, y is i and z is j. In RAS order the old k therefore comes first, reversed,
  // followed by i and j, which turns 4, 5, 6 into 6, 4, 5.
  expect(turned.getDimensions().slice(0, 3)).toEqual([6, 4, 5]);
  const { dim_info, slice_code, slice_start, slice_end } = turned.getHeader().struct;
  // The three fields hold the axes for frequency, phase and slice, two bits each, counted from 1.
  // The old axes 1, 2, 3 are now the axes 2, 3, 1.
  expect([dim_info & 3, (dim_info >> 2) & 3, dim_info >> 4]).toEqual([2, 3, 1]);
  // Reversing the slice axis turns alternating increasing (3) into alternating decreasing (4) and
  // mirrors the range over six slices: the start becomes 5 - 5 = 0 and the end 5 - 1 = 4.
  expect([slice_code, slice_start, slice_end]).toEqual([4, 0, 4]);
});

test("a header may come without voxels, but then has none to reorder", () => {
  const image = new QivWebImage();
  // 352 bytes are the 348-byte NIfTI header and the four bytes that announce extensions, so no
  // voxel follows.
  const head = fixture("schar-big-las.nii").subarray(0, 352);
  image.parseNII(head, "None");
  expect(image.getDimensions()).toEqual([5, 4, 3, 2, 1]);
  expect(image.getImageData()).toBeNull();
  expect(() => image.voxels).toThrow("no voxels");
  // The stored order is LAS, so RAS would require moving voxels that aren't there.
  expect(() => image.parseNII(head, "RAS")).toThrow("ends inside its voxels");
});

describe("new images", () => {
  // The rows cover the defaults and the limits. A fourth entry in `dimensions` doesn't set the
  // frames, 20000 frames are cut to 9999, and an unknown type becomes uchar. The byte counts
  // follow from the shape: 2 * 2 * 2 * 9999 * 2 values of four bytes are 639936.
  test.each([
    [{}, "dim=10,10,10,1,1, sp=1,1,1,1,1 orient=RAS type=sshort", 2000],
    [
      { type: "int", dimensions: [4, 3, 2, 5], spacing: [2, 2.5, 3], orientation: "LPS" as const },
      "dim=4,3,2,1,1, sp=2,2.5,3,1,1 orient=LPS type=sint",
      96,
    ],
    [
      { type: "16", dimensions: [2, 2, 2], numframes: 20000, numcomponents: 2 },
      "dim=2,2,2,9999,2, sp=1,1,1,1,1 orient=RAS type=float",
      639936,
    ],
    [
      { type: "rubbish", dimensions: [2, 1, 1], spacing: [0.0024, 0.9375, 1] },
      "dim=2,1,1,1,1, sp=0.0024,0.938,1,1,1 orient=RAS type=uchar",
      2,
    ],
  ])("are made as asked: %j", (options, description, bytes) => {
    const image = new QivWebImage();
    image.createImage(options);
    expect(image.getDescription()).toBe(` ${description}`);
    expect(image.getMemorySize()).toBe(bytes);
    expect(image.getIntensityRange()).toEqual([0, 0]);
    // A spacing of 0.0024 would be 0.002 if it were rounded to three decimals like the larger
    // ones, so this fails if such small sizes lose precision.
    expect(image.getSpacing()[0]).toBeGreaterThan(0.002);
    expect(() => image.createImage({ dimensions: [1, 2] })).toThrow("dimensions to 1,2 bad array");
  });

  test("take place, fields and recorded comments of the image that they are cloned from", async () => {
    const input = await load(join(fixtures, "sshort-little-tilted-sagittal.nii.gz"));
    const before = input.computeHash();
    const clone = new QivWebImage();
    clone.setFilename("clone.nii");
    clone.cloneImage(input, { type: "float", numframes: 1, spacing: input.getSpacing() });
    expect(clone.getDescription()).toBe(
      "clone.nii dim=5,4,3,1,1, sp=1,1.2,2.5,0.72,1 orient=PSL type=float",
    );
    expect(affineOf(clone)).toEqual(affineOf(input));
    expect(clone.getCommentList()).toEqual(input.getCommentList());
    // `dim[0]` counts the axes in use, so it falls from 4 to 3 when the clone is asked for a
    // single frame.
    expect([input, clone].map((image) => image.getHeader().struct.dim[0])).toEqual([4, 3]);
    expect(clone.getHeader().struct.descrip).toEqual(input.getHeader().struct.descrip);
    expect(clone.getIntensityRange()).toEqual([0, 0]);
    // Writing to the clone's voxels and header shows whether it shares memory with the input,
    // which must stay as it was.
    clone.voxels.fill(1);
    clone.getHeader().struct.srow_x[0] = 99;
    expect(input.computeHash()).toBe(before);
    expect(input.getHeader().struct.srow_x[0]).toBe(7);

    // Cloning an image without voxels returns null and leaves the clone alone, so the ones written
    // above are still there.
    expect(clone.cloneImage(new QivWebImage())).toBeNull();
    expect(clone.voxels[0]).toBe(1);
  });

  test("keep the exact spacing when the rounded one comes back", async () => {
    const input = await load(join(fixtures, "uint-little-ras.nii"));
    expect(input.getSpacing()[0]).toBe(0.938);
    const clone = new QivWebImage();
    // Storing 0.938 as a 32-bit float changes it slightly, so the clone has to recognise the
    // rounded spacing within a tolerance and not by strict equality.
    clone.cloneImage(input, { spacing: Float32Array.from(input.getSpacing()) });
    expect(affineOf(clone)).toEqual(affineOf(input));
    clone.cloneImage(input, { spacing: [2, 2, 2] });
    // A spacing that really differs is used as given, while the origin stays at -5, -6, -7.
    expect(affineOf(clone)).toEqual([2, 0, 0, -5, 0, 2, 0, -6, 0, 0, 2, -7]);
    clone.createImage({ spacing: Float32Array.from(input.getSpacing()) });
    clone.copyOrientationInfo(input);
    expect(affineOf(clone)).toEqual(affineOf(input));
  });
});

test("the range passes over what is not a number and follows voxels written later", () => {
  const image = new QivWebImage();
  image.createImage({ type: "double", dimensions: [100, 100, 1] });
  expect(image.getIntensityRange()).toEqual([0, 0]);
  image.voxels.fill(NaN);
  expect(image.getIntensityRange()).toEqual([0, 0]);
  // Index 9000 is the start of row 90, so -3.5 lands at position 1, 90. The range was already
  // asked for twice, so a value kept from those calls would fail here.
  image.voxels.set([7, -3.5], 9000);
  expect(image.getIntensityRange()).toEqual([-3.5, 7]);
  expect(image.getVoxel([1, 90, 0, 0])).toBe(-3.5);
  expect(image.getVoxel([50, 500, 5, 0])).toBeNaN();
});

test("a record whose image unpacks to more than its header announces is refused", () => {
  const image = new QivWebImage();
  image.createImage({ dimensions: [4, 4, 4] });
  const record = image.serializeToDictionary();
  // Appends 16 MiB of zeros, which pack into little space, behind a sound image. The header still
  // announces the small size, and unpacking must stop there.
  const bomb = Buffer.concat([image.serializeToNII(), new Uint8Array(2 ** 24)]);
  // The untouched record is accepted first, so the refusal below can come from nothing but the
  // replaced data.
  expect(image.parseFromDictionary(record)).toBe(true);
  const data = gzipSync(bomb).toString("base64");
  expect(() => image.parseFromDictionary({ ...record, data })).toThrow(
    "longer than the file's header says",
  );
});

test("an image is never saved under the name of a page or a program", async () => {
  const image = new QivWebImage();
  image.createImage({ dimensions: [4, 4, 4] });
  // An ending foreign to images is kept and extended, ".tif" is replaced, and ".nii" stays. In
  // "scan.v2.nii" the inner dot must not be taken for the start of the ending.
  for (const [name, expected] of [
    ["scan.html", "scan.html.nii.gz"],
    ["scan.tif", "scan.nii.gz"],
    ["scan.v2.nii", "scan.v2.nii"],
  ]) {
    expect(await image.save(join(folder, name))).toContain(join(folder, expected));
    // Loading from the expected path proves that the file was written there and not just reported.
    expect((await load(join(folder, expected))).computeHash()).toBe(image.computeHash());
  }
});

test("images travel as records and as blocks of the processing library", async () => {
  const image = await load(join(fixtures, "float-little-components.nii"));
  const copy = new QivWebImage();
  expect(copy.parseFromJSON(image.serializeToJSON())).toBe(true);
  expect(copy.getDescription()).toBe(image.getDescription());
  expect(copy.computeHash()).toBe(image.computeHash());
  expect(copy.getCommentList()).toEqual(image.getCommentList());

  const library = await startLibrary();
  const result = new QivWebImage();
  // Added after loading, so this comment can reach the result only through the image passed as the
  // third argument.
  image.addComment("not in the header yet");
  expect(result.deserializeWasmAndDelete(library, image.serializeWasm(library), image)).toBe(1);
  expect(result.computeHash()).toBe(image.computeHash());
  expect(affineOf(result)).toEqual(affineOf(image));
  expect(result.getSpacing()).toEqual(image.getSpacing());
  expect(result.getCommentList()).toEqual(image.getCommentList());

  // Without a third image the voxels and dimensions still arrive.
  expect(result.deserializeWasmAndDelete(library, image.serializeWasm(library))).toBe(1);
  expect(result.getDimensions()).toEqual([5, 4, 3, 2, 3]);
  expect(result.getOrientationName()).toBe("RAS");
  expect(result.computeHash()).toBe(image.computeHash());

  // A block that holds a matrix must be refused with 0, and the result must keep its former
  // dimensions.
  const matrix = packStructure(library, new Float32Array(4), [2, 2]);
  expect(result.deserializeWasmAndDelete(library, matrix, image)).toBe(0);
  expect(result.getDimensions()).toEqual([5, 4, 3, 2, 3]);
  // No block may remain in the library's memory, including the one that was refused.
  expect(library.call("countBlocks")).toBe(0);
});

test("an added quaternion means the same place in world space as the matrix", async () => {
  const image = await load(join(fixtures, "uchar-little-lps.nii"));
  const before = affineOf(image);
  // In NIfTI terms these are the quaternion, the offset, the spacing and the sign of the third
  // axis. The quaternion 0, 0, 1 is a half turn about z, which reverses x and y as LPS requires.
  const answer = new QivWebMatrix("vector", [0, 0, 1, 30.5, 20, -7, 1, 1.25, 3, 1]);
  const library = { niftiMat44ToQuaternionWASM: vi.fn(() => answer) };
  image.addQuaternionCode(library);
  // The second call must do nothing, because the image already has a quaternion by then; the count
  // below checks this.
  image.addQuaternionCode(library);
  expect(library.niftiMat44ToQuaternionWASM).toHaveBeenCalledOnce();
  const { struct } = image.getHeader();
  expect(struct.qform_code).toBe(1);
  // Switching off the matrix form forces the orientation to be computed from the quaternion, which
  // must give exactly the same affine.
  struct.sform_code = 0;
  QivWebImage.parseHeaderAndComputeOrientation(image.internal);
  expect(affineOf(image)).toEqual(before);
});

test("images are compared by their voxels and by their grids", () => {
  // Makes a single row of voxels, so expected differences are easy to work out by hand. `options`
  // come last and may override the type or size.
  const make = (values: number[], options: CreateOptions = {}) => {
    const image = new QivWebImage();
    image.createImage({ type: "float", dimensions: [values.length, 1, 1], ...options });
    image.voxels.set(values);
    return image;
  };
  const image = make([1, 2, 4]);
  const compare = (other: unknown, method?: string, threshold?: number) =>
    image.compareWithOther(other, method, threshold);
  expect(compare(image)).toEqual({ testresult: true, value: 0, metric: "maxabs" });
  // The result equals the largest value of `image`, as if each NaN counted as 0.
  expect(compare(make([NaN, NaN, NaN]))).toMatchObject({ testresult: false, value: 4 });
  // The differences are 0, -3 and 4, so the value is the root of 9 + 16, which is 5 and below the
  // threshold of 6.
  expect(compare(make([1, 5, 0]), "ssd", 6)).toMatchObject({ testresult: true, value: 5 });
  expect(compare(make([1, 2]), "ssd")).toMatchObject({ testresult: false, value: 1.01 });
  // The voxels are exact negatives of each other and still pass, so the sign of the correlation
  // doesn't count.
  expect(compare(make([-1, -2, -4]), "cc", 0.9)).toMatchObject({ testresult: true, metric: "cc" });
  expect(compare(image.getHeader())).toEqual({ testresult: false, value: null, metric: "maxabs" });
  // With the default metric a different size throws, whereas "ssd" above reports a failed
  // comparison.
  expect(() => compare(make([1, 2]))).toThrow("this=l3, other=l2=2 d2,1,1,1,1 vs3,1,1,1,1");

  const isSame = (options: CreateOptions, spaceonly = false) =>
    image.hasSameSizeAndOrientation(make([0, 0, 0], options), 0.01, spaceonly);
  // With a tolerance of 0.01, a spacing off by 0.005 still matches, and one off by 0.02 doesn't.
  expect(isSame({ spacing: [1.005, 1, 1] })).toBe(true);
  expect(isSame({ spacing: [1.02, 1, 1] })).toBe(false);
  expect(isSame({ orientation: "LPS" })).toBe(false);
  expect(isSame({ numframes: 2 })).toBe(false);
  expect(isSame({ numframes: 2 }, true)).toBe(true);
  // These sizes differ by just 0.001 but by a factor of two, so a fixed tolerance of 0.01 would
  // wrongly take the grids as equal.
  const [fine, finer] = [0.002, 0.001].map((size) => make([0], { spacing: [size, size, size] }));
  expect(fine.hasSameSizeAndOrientation(finer)).toBe(false);

  const bytes = make([0, 0, 0], { type: "uchar" });
  bytes.addoffset(make([255, 1, -3.5]), 1);
  // The sums are 256, 2 and -2.5. Storing them in bytes wraps 256 to 0, and cuts -2.5 to -2, which
  // wraps to 254.
  expect([...bytes.voxels]).toEqual([0, 2, 254]);
});
