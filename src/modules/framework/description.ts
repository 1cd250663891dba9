/**
 * Describes a module with its inputs, outputs and parameters. Panels build their forms from it;
 * scripts and background workers read names and defaults from it.
 */
export interface ModuleDescription {
  /** Name that users see: "Smooth". */
  name: string;
  description: string;
  author: string;
  version: string;
  /** Text of the panel's run button; "Run" when absent. */
  buttonName?: string;
  /** Tag in the names of the module's files: "sm" in brain__sm.nii.gz. */
  shortname?: string;
  /** Title of the panel, `name` when absent. */
  dialogname?: string;
  /** Address of a help video. */
  url?: string;
  inputs: InputItem[];
  outputs: OutputItem[];
  params: ParameterItem[];
}

export type ItemType =
  "image" | "matrix" | "vector" | "transformation" | "transform" | "text" | "collection";

/**
 * Where a panel takes an input from. Images come from one of the viewers; a transformation is the
 * identity or the current one.
 */
export type ViewerHint = "viewer1" | "viewer2" | "identity" | "current";
export type ViewerLayer = "image" | "overlay";

export interface InputItem {
  type: ItemType;
  name: string;
  description: string;
  /** The key in the module's `inputs` or `outputs`. */
  varname: string;
  shortname?: string;
  required?: boolean;
  /**
   * Where the panel takes the object from, or shows it. Users can choose this only if it is given.
   */
  guiviewer?: ViewerHint;
  guiviewertype?: ViewerLayer;
  guiviewerinput?: ViewerLayer;
  /** Colours of the image when it is shown as an overlay. */
  colortype?: string;
}

export interface OutputItem extends InputItem {
  extension?: string;
  /** Warning about the image below the result, for results that are shown as an overlay. */
  caution?: string;
}

interface ParameterBase {
  /** The label, with `description` as its tooltip. */
  name: string;
  description: string;
  /** The key in the parameter record. */
  varname: string;
  /** Order in the panel, lowest first. */
  priority: number;
  /** Stands in the panel's folder "Advanced". */
  advanced: boolean;
  shortname?: string;
  required?: boolean;
  /**
   * Range of the slider. `lowbound` and `highbound` take precedence in a panel; checks don't use
   * them.
   */
  low?: number;
  high?: number;
  lowbound?: number;
  highbound?: number;
  step?: number;
  /** Bounds for checks and for typed values, where the slider's own are too narrow. */
  lowval?: number;
  highval?: number;
  /** The choices of a drop-down. */
  fields?: (string | number)[];
  /** Values that checks accept. `restrict` takes precedence. */
  restrictAnswer?: (string | number)[];
  restrict?: (string | number)[];
  /** The numbers of the list are codes, such as 3 for cubic, so no other number has a meaning. */
  codes?: true;
}

interface NumberParameter extends ParameterBase {
  gui: "slider" | "entrywidget" | "text";
  type: "float" | "int" | "integer";
  default: number;
}

interface FlagParameter extends ParameterBase {
  gui: "check" | "checkbox";
  type: "boolean" | "bool";
  default: boolean;
}

interface TextParameter extends ParameterBase {
  gui: "entrywidget" | "text";
  type: "string";
  default: string;
}

interface TextChoice extends ParameterBase {
  gui: "dropdown";
  type: "string";
  default: string;
  fields: string[];
  restrictAnswer?: string[];
}

interface NumberChoice extends ParameterBase {
  gui: "dropdown";
  type: "float" | "int" | "integer";
  default: number;
  fields: number[];
  restrictAnswer?: number[];
}

export type ParameterItem =
  NumberParameter | FlagParameter | TextParameter | TextChoice | NumberChoice;
