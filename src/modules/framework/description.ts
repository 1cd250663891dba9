/**
 * What a module says about itself. The panels build their forms from it, scripts and the background
 * worker take defaults and names from it.
 */
export interface ModuleDescription {
  /** As people see it: "Smooth". */
  name: string;
  description: string;
  author: string;
  version: string;
  /** On the panel's run button, "Run" when absent. */
  buttonName?: string;
  /** Marks the files that the module makes: brain__sm.nii.gz. */
  shortname?: string;
  /** Title of the panel, `name` when absent. */
  dialogname?: string;
  /** A video that helps. */
  url?: string;
  inputs: InputItem[];
  outputs: OutputItem[];
  params: ParameterItem[];
}

export type ItemType =
  "image" | "matrix" | "vector" | "transformation" | "transform" | "text" | "collection";

/** The viewer of a page that shows an image, or where the panel takes a transformation from. */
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
  /** The panel offers a choice only when this is given. */
  guiviewer?: ViewerHint;
  guiviewertype?: ViewerLayer;
  guiviewerinput?: ViewerLayer;
  /** How a viewer colours the image as an overlay. */
  colortype?: string;
}

export interface OutputItem extends InputItem {
  extension?: string;
  /** What people must know of the image below, when the result shows as an overlay. */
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
  /** The range of a slider; the other pair is read by panels only. */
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
  /** The values that checks let pass, `restrict` before the other. */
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
