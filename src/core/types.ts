/** A point or displacement along x, y and z; the name of the value says the unit. */
export type Vec3 = [number, number, number];

/** Counts of voxels along x, y and z, then frames and components. */
export type Dimensions = [number, number, number, number, number];

/** 0 sagittal (across x), 1 coronal (across y), 2 axial (across z). */
export type Plane = 0 | 1 | 2;

/** Four rows of four numbers. */
export type Matrix4 = number[][];

export type JsonValue =
  string | number | boolean | null | JsonValue[] | { [key: string]: JsonValue };

/** A record that came from outside or goes there; read it key by key. */
export type JsonRecord = Record<string, unknown>;

/** Bytes with a memory of their own, not a view of part of a larger one. */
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

/** What a user may ask for when images load; "None" leaves the voxels as they are stored. */
export type OrientationRequest = "RAS" | "LPS" | "LAS" | "None";

/** What a file shall hold: a text or bytes, in pieces where they are too long for one. */
export type FileContent = string | string[] | Uint8Array | Uint8Array[];

/** A file that the user picked or dropped in a page. On the desktop it also knows its path. */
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

/** What `read` hands back: the content and the name under which it was found. */
export interface ReadResult<Content> {
  data: Content;
  filename: string;
}

export interface ComparisonResult {
  testresult: boolean;
  /** The number held against the threshold; null when the two could not be compared. */
  value?: number | null;
  /** "cc" passes above the threshold, every other measure below it. Texts have no measure. */
  metric?: string;
}

/**
 * The started processing library. An address is a byte offset into its memory and 0 stands for
 * nothing; its memory may grow with every call, so views of it are made afresh each time.
 */
export interface LibraryModule {
  readonly memory: WebAssembly.Memory;
  /** When the library was built; absent on the command side. */
  qivdate?: string;
  /** Why the last call found nothing to give, if the library knows. */
  readonly failure?: string;
  /** Its number, for failures that callers tell apart; else 0. */
  readonly failureCode?: number;
  /** Asked when the library shall log into a file: gives what writes a line, or null to refuse. */
  openLog(filename: string): ((text: string) => void) | null;
  /** Calls an entry by name. Texts are copied into the library for the time of the call. */
  call(entry: string, ...inputs: (number | string)[]): number;
}
