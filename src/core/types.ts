/** A point or displacement along x, y and z. The name of a variable tells its unit. */
export type Vec3 = [number, number, number];

/** Counts of voxels along x, y and z, then frames and components. */
export type Dimensions = [number, number, number, number, number];

/** 0 sagittal (across x), 1 coronal (across y), 2 axial (across z). */
export type Plane = 0 | 1 | 2;

/** Four rows of four numbers. */
export type Matrix4 = number[][];

export type JsonValue =
  string | number | boolean | null | JsonValue[] | { [key: string]: JsonValue };

/** A record that comes from outside or goes there. Read it key by key. */
export type JsonRecord = Record<string, unknown>;

/** Bytes with their own memory, not a view into a larger one. */
export type Bytes = Uint8Array<ArrayBuffer>;

export type VoxelArray =
  | Uint8Array
  | Int8Array
  | Uint16Array
  | Int16Array
  | Uint32Array
  | Int32Array
  | Float32Array
  | Float64Array;

/** The names under which images report their voxel type. */
export type VoxelTypeName =
  "uchar" | "schar" | "ushort" | "sshort" | "uint" | "sint" | "float" | "double";

/**
 * The orientations that a user can choose for loaded images. "None" leaves the voxels as they are
 * stored.
 */
export type OrientationRequest = "RAS" | "LPS" | "LAS" | "None";

/** The content for a file: a text or bytes, in pieces if they are too long for one. */
export type FileContent = string | string[] | Uint8Array | Uint8Array[];

/** A file that the user picked or dropped in a page. On the desktop, `path` is set as well. */
export interface PickedFile {
  name: string;
  path?: string;
}

/** Asks the desktop for an open or save dialog; in a browser `filename` names the download. */
export interface FileDialogRequest {
  filename: string;
  title: string;
  filters: { name: string; extensions: string[] }[];
  /** Asks for a folder. */
  directory?: boolean;
}

/** The result of `read`: the content and the file's name. */
export interface ReadResult<Content> {
  data: Content;
  filename: string;
}

/** A file picked at a cloud drive, or a place picked there for a new one. */
export interface CloudPick extends PickedFile {
  url: string;
  id: string;
  mimeType: string;
  sourcetype: string;
  /** With `binary` alone, reads the file. With data and `binary`, writes them. */
  responseFunction(
    pick: CloudPick,
    ...request: [binary: boolean] | [data: string | Uint8Array, binary: boolean]
  ): Promise<ReadResult<string | Bytes> | string>;
}

/** Anything that `read` and `write` take. */
export type FileHandle = string | PickedFile | FileDialogRequest | CloudPick;

export interface ComparisonResult {
  testresult: boolean;
  /** The number that was compared with the threshold; null when a comparison was not possible. */
  value?: number | null;
  /** The measure. "cc" must be above the threshold, all others below it. Texts have no measure. */
  metric?: string;
}

/**
 * The running processing library. An address is a byte offset into its memory; 0 means nothing. Any
 * call may enlarge the memory, so make a new view of it each time.
 */
export interface LibraryModule {
  readonly memory: WebAssembly.Memory;
  /** When the library was built; absent on the command side. */
  qivdate?: string;
  /** The reason why the last call failed, if the library knows it. */
  readonly failure?: string;
  /** The code of a failure that callers must tell apart; otherwise 0. */
  readonly failureCode?: number;
  /**
   * Called when the library is to log into a file. Gives a function that writes a line, or null to
   * refuse.
   */
  openLog(filename: string): ((text: string) => void) | null;
  /** Calls an entry by name. Texts are copied into the library for the duration of the call. */
  call(entry: string, ...inputs: (number | string)[]): number;
}
