import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import type { JsonValue } from "../../core/types.js";
import { placeInScanner } from "../../dataobjects/imageorientation.js";
import { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { dovozavadi_wrapper } from "../../wasm/dovozavadi_wrapper.js";
import * as baseutils from "./baseutils.js";
import type { ModuleDescription, OutputItem, ParameterItem } from "./description.js";
import { derivedName, nameBeside } from "./derivedname.js";
import { isAcceptable, readValue } from "./parametercheck.js";
import { emptyRecord, type NamedObjects, type ParameterValues } from "./records.js";

export type {
  InputItem,
  ModuleDescription,
  OutputItem,
  ParameterItem,
  ViewerHint,
  ViewerLayer,
} from "./description.js";
export type { NamedObjects, ParameterValues } from "./records.js";

/** The processing library, with one function for each of its entries. */
export type ProcessingLibrary = typeof dovozavadi_wrapper;

/**
 * A panel's control for one parameter. `onFinishChange` replaces the handler that was set before.
 */
export interface ParameterController {
  min(value?: number): unknown;
  max(value?: number): unknown;
  step(value: number): unknown;
  onFinishChange(handler: () => void): unknown;
  updateDisplay(): unknown;
}

export type ParameterControllers = Record<string, ParameterController>;

/** A new range or default for a parameter. */
export type ParameterChange = Partial<Pick<ParameterItem, "low" | "high" | "step" | "default">>;

const serialisedCopy = (value: unknown) => JSON.parse(JSON.stringify(value)) as JsonValue;

/**
 * A processing module: a description and the work, `directInvokeAlgorithm`. Panels, scripts, other
 * modules and the background worker all run it through `execute`. It leaves its inputs as they are.
 */
export abstract class BaseModule {
  /** The name by which jobs, parameter files and comments know the module. */
  name = "base";
  inputs: NamedObjects = emptyRecord();
  outputs: NamedObjects = emptyRecord();
  description: ModuleDescription | null = null;
  /** False for a module that needs the page itself. Pages run all others in a background worker. */
  useworker = true;
  /** Modules that take long call this with their progress, from 0 to 1. */
  onProgress: ((fraction: number) => void) | null = null;
  /**
   * True if panels shall tell the module where the viewer's cross-hairs are, by
   * `setViewerCoordinates`.
   */
  mouseobserver = false;
  /** True when a panel must rebuild its controls; the panel then sets it to false. */
  recreateGUI = false;
  donotaddcomment = false;

  abstract createDescription(): ModuleDescription;

  /**
   * Leaves out the comment in the results: this run is a step of another module, which writes its
   * own.
   */
  makeInternal(): void {
    this.donotaddcomment = true;
  }

  /** The module's description, made once. Panels and the module itself change it in place. */
  getDescription(): ModuleDescription {
    this.description ??= this.createDescription();
    return this.description;
  }

  /** Runs the module. Get its results by `getOutputObject`. */
  async execute(
    inputs: Record<string, QivWebDataObject | null | undefined> = {},
    params: ParameterValues = {},
  ): Promise<unknown> {
    const missing: string[] = [];
    const given = this.findInputNames(inputs);
    for (const [name, value] of Object.entries<unknown>(given))
      if (typeof value === "string")
        throw new Error(`${this.name} can't take a file name as ${name}: load it by loadObject first.`); // prettier-ignore
    for (const { varname, name, required } of this.getDescription().inputs) {
      this.inputs[varname] = given[varname] ?? null;
      if (required && !this.inputs[varname]) missing.push(`No/empty ${name} specified.`);
    }
    if (missing.length > 0) {
      console.log(missing.join("\n"));
      throw new Error(missing.join("\n"));
    }
    const known = this.getDescription().params.map(({ varname }) => varname);
    for (const name of Object.keys(params).filter((each) => !this.findParameter(each)))
      console.log(`---- ${this.name} has no parameter ${name}, so its value is left out: it takes ${known.join(", ") || "none"}.`); // prettier-ignore
    this.tellOfUnknownSides();
    const values = this.parseValuesAndAddDefaults(params, this.getFittingDefaults(params));
    const result = await this.directInvokeAlgorithm(values);
    this.storeCommentsInOutputs(
      baseutils.getExecutableArguments(this.name),
      params,
      baseutils.getSystemInfo(dovozavadi_wrapper),
    );
    return result;
  }

  /**
   * Warns in the log if only some headers tell where their images lie: for the other images, left
   * and right are a guess. On pages the viewers warn, too.
   */
  private tellOfUnknownSides(): void {
    const images = Object.values(this.inputs).filter((input) => input instanceof QivWebImage);
    const unplaced = images.filter((image) => !placeInScanner(image.internal));
    if (unplaced.length === images.length) return;
    for (const image of unplaced)
      console.log(
        `---- The header of ${image.getFilename()} doesn't tell where it lies: check in the result ` +
          "which side is left.",
      );
  }

  /**
   * Does the work: takes `this.inputs` and the complete parameters, and puts the results into
   * `this.outputs`.
   */
  async directInvokeAlgorithm(vals: ParameterValues): Promise<unknown> {
    const message =
      "Called base class directInvokeAlgorithm -- this is most likely not what you wanted!";
    console.log(message);
    console.log("Invoked with vals", vals);
    throw new Error(message);
  }

  /**
   * Starts the processing library if need be, and keeps what `call` makes with it as `output`. The
   * log names the work by `label`.
   */
  protected async makeOutput(
    vals: ParameterValues,
    call: (library: ProcessingLibrary) => QivWebDataObject | Promise<QivWebDataObject>,
    label = this.name,
  ): Promise<void> {
    console.log(`oooo invoking: ${label} with vals ${JSON.stringify(vals)}`);
    await dovozavadi_wrapper.initialize();
    this.outputs.output = await call(dovozavadi_wrapper);
  }

  /** An input of the class `kind`. Fails when it is missing. */
  protected getInput<Kind extends QivWebDataObject>(
    kind: abstract new (...options: never[]) => Kind,
    name = "input",
  ): Kind {
    const object = this.findInput(kind, name);
    if (!object) throw new Error(`${this.name} needs an input ${name}.`);
    return object;
  }

  /**
   * An input of the class `kind`, or null when it is missing. Looks in `inputs` if given, else in
   * the module's own.
   */
  protected findInput<Kind extends QivWebDataObject>(
    kind: abstract new (...options: never[]) => Kind,
    name = "input",
    inputs: NamedObjects | null = null,
  ): Kind | null {
    const object = (inputs ?? this.inputs)[name] ?? null;
    if (object === null || object instanceof kind) return object;
    throw new Error(`The input ${name} of ${this.name} is of the wrong kind.`);
  }

  /**
   * Puts the given inputs under their names in the description; callers may write these in any
   * case. Refuses unknown names: without that input the result would look right and be wrong.
   */
  private findInputNames<Given>(given: Record<string, Given>): Record<string, Given> {
    const names = this.getDescription().inputs.map(({ varname }) => varname);
    if (given instanceof QivWebDataObject)
      throw new Error(`${this.name} takes its inputs by their names: { ${names.join(", ")} }.`);
    const found = emptyRecord<Given>();
    for (const [name, value] of Object.entries(given)) {
      if (!value) continue;
      const known = names.find((each) => each.toLowerCase() === name.toLowerCase());
      if (!known)
        throw new Error(
          `${this.name} has no input ${name}: it takes ${names.join(", ") || "none"}.`,
        );
      found[known] = value;
    }
    return found;
  }

  /** Finds a parameter by its name, which callers may write in any case. */
  private findParameter(name: string): ParameterItem | undefined {
    const wanted = name.toLowerCase();
    return this.getDescription().params.find(({ varname }) => varname.toLowerCase() === wanted);
  }

  /** Defaults that suit the inputs, for the parameters that a caller leaves out. */
  private getFittingDefaults(given: ParameterValues): ParameterValues {
    const defaults = emptyRecord<unknown>();
    const { params } = this.getDescription();
    const isGiven = (name: string) => (given[name] ?? null) !== null && this.findParameter(name);
    // Panels give all parameters. Searching a large image for defaults would only take time.
    if (Object.keys(given).filter(isGiven).length >= params.length) return defaults;
    const changes = this.fitParameters(null);
    for (const { varname, default: usual } of params) {
      // A default of -1 means that the algorithm itself chooses, as it knows all parameters.
      if (usual !== -1) defaults[varname.toLowerCase()] = changes[varname]?.default;
    }
    return defaults;
  }

  /**
   * The values of all parameters, with defaults for missing ones. Callers may write names and
   * choices in any case. Fails for a value that its parameter doesn't allow.
   */
  parseValuesAndAddDefaults(cmd: ParameterValues, extra: ParameterValues = {}): ParameterValues {
    const given = emptyRecord<unknown>();
    for (const [name, value] of Object.entries(cmd)) given[name.toLowerCase()] = value;
    const values = emptyRecord<unknown>();
    for (const item of this.getDescription().params) {
      const name = item.varname.toLowerCase();
      const value = given[name] ?? extra[name] ?? item.default;
      if (value !== undefined) values[item.varname] = readValue(item, value);
    }
    return values;
  }

  /**
   * Gives a panel's control the range of its parameter, and brings the panel's value into that
   * range.
   */
  updateSingleGUIElement(
    param: ParameterItem,
    controller: ParameterController,
    guiVars: ParameterValues,
    name: string,
  ): void {
    if (param.low !== undefined && param.low === param.high) param.high = param.low + 0.001;
    const { low = -Infinity, high = Infinity, step } = param;
    controller.min(param.low);
    controller.max(param.high);
    if (step) controller.step(step);
    const current = Number(guiVars[name]);
    if (current < low || current > high) guiVars[name] = param.default;
    controller.onFinishChange(() => {
      console.log("On finish change", name);
      const value = Number(guiVars[name]);
      if (!(value < low || value > high)) return;
      guiVars[name] = value < low ? low : high;
      controller.updateDisplay();
    });
    controller.updateDisplay();
  }

  /** Ranges and defaults that suit the inputs. Null stands for the module's own inputs. */
  protected fitParameters(_inputs: NamedObjects | null): Record<string, ParameterChange> {
    return {};
  }

  /**
   * Whether the inputs differ so much from those of the last call that a panel has to start afresh.
   */
  protected isNewInput(_inputs: NamedObjects | null): boolean {
    return true;
  }

  /** Whether the defaults that suit the inputs differ from those of the description. */
  protected hasNewDefaults(inputs: NamedObjects | null): boolean {
    const changes = this.fitParameters(inputs);
    return this.getDescription().params.some(
      ({ varname, default: present }) =>
        Object.hasOwn(changes, varname) && changes[varname].default !== present,
    );
  }

  /**
   * Adapts the description to new inputs; null stands for the module's own. A panel also passes its
   * values, which go back to the new defaults, and its controls.
   */
  updateOnChangedInput(
    inputs: NamedObjects | null = null,
    guiVars: ParameterValues | null = null,
    _controllers: ParameterControllers | null = null,
  ): ModuleDescription {
    return this.isNewInput(inputs)
      ? this.adaptParameters(this.fitParameters(inputs), guiVars)
      : this.getDescription();
  }

  /**
   * Changes parameters of the description by their names. The panel's values for these go back to
   * the defaults, even where a change is empty.
   */
  private adaptParameters(
    changes: Record<string, ParameterChange>,
    guiVars: ParameterValues | null,
  ): ModuleDescription {
    const description = this.getDescription();
    if (Object.keys(changes).length === 0) return description;
    for (const item of description.params) {
      if (!Object.hasOwn(changes, item.varname)) continue;
      Object.assign(item, changes[item.varname]);
      if (guiVars) guiVars[item.varname] = item.default;
    }
    this.recreateGUI = true;
    return description;
  }

  /**
   * The largest difference between two lists, from the index `beginindex` to `endindex` inclusive.
   * Null stands for the last index.
   */
  compareArrays(
    arr1: ArrayLike<number> | null | undefined,
    arr2: ArrayLike<number> | null | undefined,
    beginindex = 0,
    endindex: number | null = null,
  ): number {
    if (!arr1 || !arr2) return 1000;
    let largest = 0;
    for (let i = beginindex; i <= (endindex ?? arr1.length - 1); i++) {
      const difference = Math.abs(arr1[i] - arr2[i]);
      if (difference > largest) largest = difference;
    }
    return largest;
  }

  /** Tells the module which voxel is under the viewer's cross-hairs. */
  setViewerCoordinates(
    _controllers: ParameterControllers | null,
    _guiVars: ParameterValues | null,
    _coords: ArrayLike<number> | null,
  ): void {}

  /** Whether a value suits a parameter; the log says why not. */
  typeCheckParam(param: ParameterItem, val: unknown): boolean {
    return isAcceptable(param, val);
  }

  /**
   * Whether all parameters are present and suitable. Also turns the texts of flags into true or
   * false.
   * @public
   */
  typeCheckParams(vals: ParameterValues): boolean {
    for (const param of this.getDescription().params) {
      const { varname, type } = param;
      const value = vals[varname] ?? null;
      if (value === null || !this.typeCheckParam(param, value)) {
        console.log(`Error: parameter with name=${varname} and  value=${value} does not match expected.`); // prettier-ignore
        return false;
      }
      if (type === "bool" || type === "boolean") vals[varname] = this.parseBoolean(value);
    }
    return true;
  }

  parseBoolean(val: unknown): boolean {
    return val === true || val === "true" || val === "1";
  }

  /** The number with which a text begins, NaN without one. */
  parseNumber(val: unknown): number {
    return typeof val === "number" ? val : Number.parseFloat(String(val));
  }

  /** The whole number with which a text begins; numbers lose their fraction. */
  parseInteger(val: unknown): number {
    return typeof val === "number" ? Math.trunc(val) : Number.parseInt(String(val), 10);
  }

  /** @public */
  setInputObject(obj: QivWebDataObject | null, name = "input"): void {
    this.inputs[name] = obj;
  }

  getOutputObject(name = "output"): QivWebDataObject | null {
    return this.outputs[name] ?? null;
  }

  /** All outputs of the last run, in the order of the description. */
  getOutputObjects(): NamedObjects {
    const objects: NamedObjects = emptyRecord();
    for (const { varname } of this.getDescription().outputs)
      objects[varname] = this.getOutputObject(varname);
    return objects;
  }

  /** Frees the inputs and outputs of the last run. */
  cleanupMemory(cleaninputs = true, cleanoutputs = true): void {
    const { inputs, outputs } = this.getDescription();
    if (cleaninputs) for (const { varname } of inputs) this.inputs[varname] = null;
    if (cleanoutputs) for (const { varname } of outputs) this.outputs[varname] = null;
  }

  async loadSingleInput(key: string, filename: FileHandle, objecttype: string): Promise<void> {
    try {
      this.inputs[key] = await QivWebDataObjectCollection.loadObject(filename, objecttype);
    } catch (error) {
      console.log(
        `oooo Failed to load object=${key} from`,
        genericio.getFixedLoadFileName(filename),
      );
      throw error;
    }
  }

  /** Loads each input from the file given under its name, and adapts the description to them. */
  async loadInputs(
    inputparameters: Record<string, string | null | undefined> = {},
    baseDirectory = "",
  ): Promise<void> {
    const { inputs } = this.getDescription();
    const given = this.findInputNames(inputparameters);
    const missing = inputs.find(({ varname, required }) => required && !given[varname]);
    if (missing) {
      const reason = `Error no filename specified for input ${missing.varname} (of type:${missing.type})`;
      console.log(`---- ${reason}`);
      throw new Error(reason);
    }
    await Promise.all(
      inputs.map(({ varname, type }) => {
        if (!given[varname]) return undefined;
        const filename = baseDirectory + given[varname];
        const shown = genericio.getFixedLoadFileName(filename);
        console.log(`.... Queuing reading of ${type} ${varname} from: ${shown}`);
        return this.loadSingleInput(varname, filename, type);
      }),
    );
    this.description = this.updateOnChangedInput(null);
  }

  /** File name for an output, made from the names of the inputs: brain__sm.nii.gz. */
  getOutputFilename(name: string): string {
    const output = this.getOutputObject(name);
    if (!output) return "none.json";
    const { inputs, shortname } = this.getDescription();
    const names = inputs.map(({ varname }) => this.inputs[varname]?.getFilename() ?? "");
    return derivedName(names, shortname ?? this.name) + output.getExtension();
  }

  async saveSingleOutput(key: string, filename: FileHandle): Promise<unknown> {
    const output = this.getOutputObject(key);
    if (!output) throw new Error(`${this.name} has no output ${key} to save.`);
    return output.save(filename);
  }

  /**
   * Saves the outputs under the given file names. The result itself, `output`, and required outputs
   * get a derived name without one, which never replaces a file that the run has read. The log tells
   * of what was not saved.
   * @public
   */
  async saveOutputs(
    inputparameters: Record<string, string | null | undefined> = {},
  ): Promise<unknown[]> {
    const read = Object.values(this.inputs).flatMap((input) => input?.getFilename() ?? []);
    const { outputs } = this.getDescription();
    const known = outputs.map(({ varname }) => varname);
    if (Object.keys(inputparameters).some((name) => !known.includes(name)))
      console.log(`---- saveOutputs of ${this.name} takes file names for ${known.join(", ")}, as in { ${known[0]}: "result" }. All others are left out.`); // prettier-ignore
    const save = async ({ varname, type, required }: OutputItem): Promise<unknown[]> => {
      const output = this.getOutputObject(varname);
      if (!output) return [];
      const derive = () => nameBeside(this.getOutputFilename(varname), read, output.getExtension());
      const isExpected = required || varname === "output";
      const filename = inputparameters[varname] || (isExpected && (await derive()));
      if (!filename) {
        console.log(`---- ${this.name} has also made ${varname}, which is only saved under a name: saveOutputs({ ${varname}: "result" }).`); // prettier-ignore
        return [];
      }
      console.log(`.... Queuing writing of ${type} ${varname} from: ${filename}`);
      return [await this.saveSingleOutput(varname, filename)];
    };
    return (await Promise.all(outputs.map(save))).flat();
  }

  /** Names the outputs, and notes in each of them how it was made. */
  storeCommentsInOutputs(
    commandlineargs: unknown,
    vars: ParameterValues | null = null,
    systeminfo: unknown = null,
  ): void {
    const acted = Object.entries(vars ?? {}).filter(([name]) => this.findParameter(name));
    for (const { varname } of this.getDescription().outputs) {
      const output = this.getOutputObject(varname);
      if (!output) continue;
      if (!this.donotaddcomment) {
        const ModuleOutput = {
          "command ": commandlineargs,
          output: varname,
          ...(vars && { parameters: Object.fromEntries(acted) }),
          ...(systeminfo !== null && { systeminfo }),
        };
        output.addComment(serialisedCopy({ ModuleOutput }));
      }
      output.setFilename(this.getOutputFilename(varname));
    }
  }

  saveParameters(fobj: FileHandle, guiVars: ParameterValues): Promise<string> {
    const document = { module: this.name, params: guiVars };
    return genericio.write(fobj, JSON.stringify(document, null, 4));
  }

  async loadParameters(fobj: FileHandle): Promise<ParameterValues> {
    const { data, filename } = await genericio.read(fobj);
    const document = JSON.parse(data) as { module?: unknown; params?: ParameterValues } | null;
    if (document?.module !== this.name)
      throw new Error(`Module name does not match in ${filename}`);
    return document.params ?? {};
  }
}
