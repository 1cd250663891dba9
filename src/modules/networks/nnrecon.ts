/*
 * Applies a neural network to the input image in patches and puts the reconstruction into the
 * module's outputs. A run settles which model to use, obtains the runtime, loads and warms up the
 * model, reconstructs, and frees the model again. The runtime is kept from one run to the next,
 * while the model is loaded anew each time. Model addresses may carry passwords, so parameters
 * pass through `withoutSecrets` before they are logged or stored in the comments of outputs.
 */
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import {
  BaseModule,
  type ModuleDescription,
  type ParameterItem,
  type ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { publicModelName } from "./modelfolder.js";
import * as nnutil from "./qiv_nnutil.js";

/** Makes a new image from the input by a neural network. */
export class QivWebNNReconModule extends BaseModule {
  override name = "networkModule";
  private modelname = "";
  /**
   * Null until a runtime is set or the first run has started one. Once it is filled, `getWrapper`
   * returns it straight away, and `forcebrowser` no longer plays a part for this module.
   */
  private nnWrapper: nnutil.NNWrapper | null = null;

  /**
   * A subclass may return null here: `createDescription` then leaves the parameter out, and the
   * name has to come from `setModelName`.
   */
  addModelNameParameter(): ParameterItem | null {
    return {
      name: "Model name",
      description: "Location of Model to use",
      priority: 20,
      advanced: true,
      gui: "text",
      varname: "modelname",
      type: "string",
      default: "",
    };
  }

  override createDescription(): ModuleDescription {
    // `restrictAnswer` gets a copy of this list, so that changing one of the two doesn't change
    // the other.
    const paddings = [0, 2, 4, 8, 12, 16, 32];
    const modelname = this.addModelNameParameter();
    return {
      name: "Apply Model",
      description: "Applies Network Models on an image to get an output",
      author: "Qivara Web",
      version: "1.0",
      inputs: baseutils.getImageToImageInputs("The Input Image"),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Padding",
          description: "Padding to apply when doing patch-based reconstruction",
          priority: 1,
          advanced: false,
          gui: "dropdown",
          varname: "padding",
          type: "int",
          default: 4,
          fields: paddings,
          restrictAnswer: [...paddings],
        },
        {
          name: "Batch Size",
          description: "Size of batch to reconstruct (in browser set this to 1 or 2)",
          priority: 10,
          advanced: false,
          gui: "slider",
          varname: "batchsize",
          type: "int",
          default: 1,
          low: 1,
          high: 32,
        },
        {
          name: "Force Browser",
          description: "If true use webgl backend",
          priority: 20,
          advanced: true,
          gui: "check",
          varname: "forcebrowser",
          type: "boolean",
          default: false,
        },
        baseutils.getDebugParam(),
        ...(modelname ? [modelname] : []),
      ],
    };
  }

  /**
   * Sets a runtime to use in place of the page's own.
   * @public
   */
  setNNModule(wrapper: nnutil.NNWrapper): void {
    this.nnWrapper = wrapper;
  }

  /**
   * Sets the model for runs whose parameters name none.
   * @public
   */
  setModelName(name: string): void {
    this.modelname = name;
  }

  override async directInvokeAlgorithm(vals: ParameterValues): Promise<string> {
    console.log(`oooo invoking: ${this.name} with vals ${JSON.stringify(withoutSecrets(vals))}`);
    const input = this.getInput(QivWebImage);
    const given = String(vals.modelname ?? "");
    // A name of one character counts as missing, just like an empty one: "" and "x" fall back to
    // the name from `setModelName`, while "ab" is taken as given.
    const modelname = given.length > 1 ? given : this.modelname;
    // This stays outside the `try` below, so that a runtime that doesn't start isn't reported as a
    // model that failed to load.
    const wrapper = await this.getWrapper(this.parseBoolean(vals.forcebrowser), input);

    let model: nnutil.ModelRecord;
    try {
      model = await nnutil.loadAndWarmUpModel(wrapper, nnutil.fixModelName(modelname));
    } catch (cause) {
      const reason = cause instanceof Error ? cause.message : String(cause);
      console.log(`--- Failed load model from ${publicModelName(modelname)}: ${reason}`);
      throw new Error(`Failed to load model. ${reason}`, { cause });
    }
    let output: QivWebImage;
    // From here on this method owns the loaded model, so parsing the parameters belongs inside the
    // `try` too. A failed load needs no cleanup here, since `loadAndWarmUpModel` frees a model
    // whose warm-up fails.
    try {
      const padding = this.parseInteger(vals.padding);
      const debug = this.parseBoolean(vals.debug);
      const recon = new nnutil.QivWebNetworkRecon(wrapper, input, model, padding, debug);
      // The slider goes up to 32, but in a browser `fixBatchSize` allows 2 at most; 0 or an
      // unreadable number becomes 1.
      const batchsize = nnutil.fixBatchSize(this.parseInteger(vals.batchsize));
      output = await recon.reconstruct(wrapper, batchsize, true, this.onProgress);
    } finally {
      // The call within this message is what frees the model. Removing the log line without
      // keeping the call would leave the model's tensors in the runtime after each run.
      console.log(`--- Cleanup num_tensors=${await wrapper.disposeVariables(model)}`);
    }
    this.outputs.output = output;
    console.log(`--- Recon finished :${output.getDescription()}`);
    return "Done";
  }

  private async getWrapper(forcebrowser: boolean, input: QivWebImage): Promise<nnutil.NNWrapper> {
    if (this.nnWrapper) {
      console.log("--- Using the runtime that was set");
      return this.nnWrapper;
    }
    try {
      const source = await nnutil.initializeNNModule(forcebrowser);
      console.log(`\t initialize done ${source} ${input.getDimensions().join(",")}`);
    } catch (cause) {
      throw new Error(`NNRecon Error ${(cause as Error).message}`, { cause });
    }
    // Never null here: `initializeNNModule` either throws or leaves the shared wrapper set.
    this.nnWrapper = nnutil.getNNModule()!;
    return this.nnWrapper;
  }

  /** Keeps passwords in a model's address out of the comments, since images are passed on. */
  override storeCommentsInOutputs(
    commandlineargs: unknown,
    vars: ParameterValues | null = null,
    systeminfo: unknown = null,
  ): void {
    // Null passes through unchanged. Otherwise the base class gets a changed copy, and `vars`
    // itself keeps the whole address.
    super.storeCommentsInOutputs(commandlineargs, vars && withoutSecrets(vars), systeminfo);
  }
}

/** The parameters without passwords in the model's address. Their names may be in any case. */
function withoutSecrets(vals: ParameterValues): ParameterValues {
  return Object.fromEntries(
    Object.entries(vals).map(([name, value]) => [
      name,
      name.toLowerCase() === "modelname" ? publicModelName(String(value)) : value,
    ]),
  );
}
