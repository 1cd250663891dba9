import { forgetIntensities } from "../../dataobjects/derivedimage.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type {
  ModuleDescription,
  ParameterChange,
  ParameterValues,
} from "../framework/basemodule.js";
import * as baseutils from "../framework/baseutils.js";
import { getDataType, getOutputTypeParam, type OutputType } from "../framework/outputtype.js";
import { RangeBoundModule } from "../framework/rangeboundmodule.js";

const outputTypes: OutputType[] = ["UChar", "Short"];

export class ThresholdImageModule extends RangeBoundModule {
  override name = "thresholdImage";

  override createDescription(): ModuleDescription {
    return {
      name: "Threshold",
      description:
        "This element will threshold an image -- values between the thresholds will be considered 'input' and values outside will be considered 'out'",
      author: "Qivara Web",
      version: "1.0",
      buttonName: "Threshold",
      shortname: "thr",
      inputs: baseutils.getImageToImageInputs(),
      outputs: baseutils.getImageToImageOutputs(),
      params: [
        {
          name: "Low Threshold",
          description: "The threshold below which values will be classified as 'out'",
          priority: 1,
          advanced: false,
          gui: "slider",
          varname: "low",
          type: "float",
          default: 1,
        },
        {
          name: "High Threshold",
          description: "The value above which values will be classified as 'out'",
          priority: 2,
          advanced: false,
          gui: "slider",
          varname: "high",
          type: "float",
          default: 2,
        },
        {
          name: "Replace 'in'",
          description: "If true, values classified as 'in' will be replaced by 'in value'",
          priority: 3,
          advanced: true,
          gui: "check",
          varname: "replacein",
          type: "boolean",
          default: false,
        },
        {
          name: "Replace 'out'",
          description: "If true, values classified as 'out' will be replaced by 'out value'",
          priority: 4,
          advanced: true,
          gui: "check",
          varname: "replaceout",
          type: "boolean",
          default: true,
        },
        {
          name: "'in' Value",
          description: "Value to replace 'in' values with",
          priority: 5,
          advanced: true,
          gui: "dropdown",
          varname: "inval",
          type: "int",
          default: 1,
          fields: [0, 1, 100],
          restrictAnswer: [0, 1, 100],
        },
        {
          name: "'out' Value",
          description: "Value to replace 'out' values with",
          priority: 6,
          advanced: true,
          gui: "dropdown",
          varname: "outval",
          type: "int",
          default: 0,
          fields: [0, 1, 100],
          restrictAnswer: [0, 1, 100],
        },
        getOutputTypeParam(outputTypes, 10, true),
        baseutils.getDebugParam(),
      ],
    };
  }

  protected override getChanges([low, high]: [number, number]): Record<string, ParameterChange> {
    return {
      low: { low, high, default: 0.9 * low + 0.1 * high },
      high: { low, high, default: high },
    };
  }

  override directInvokeAlgorithm(vals: ParameterValues): Promise<void> {
    const parameters = {
      low: this.parseNumber(vals.low),
      high: this.parseNumber(vals.high),
      replacein: this.parseBoolean(vals.replacein),
      replaceout: this.parseBoolean(vals.replaceout),
      invalue: this.parseNumber(vals.inval),
      outvalue: this.parseNumber(vals.outval),
      datatype: getDataType(vals.outtype, outputTypes),
    };
    return this.makeOutput(
      vals,
      (library) => {
        const { datatype, low, high } = parameters;
        console.log(`DataType=${datatype} ${vals.outtype} low=${low} high=${high}`);
        const input = this.getInput(QivWebImage);
        const output = library.thresholdImageWASM(input, parameters, vals.debug);
        const isMask = parameters.replacein && parameters.replaceout;
        return isMask ? forgetIntensities(output) : output;
      },
      "thresholdImage",
    );
  }
}
