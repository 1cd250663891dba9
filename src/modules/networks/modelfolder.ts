/** Reads models from folders, which hold a graph and files with its weights. */
import type { io } from "@tensorflow/tfjs-core";
import * as genericio from "../../core/qiv_genericio.js";
import type { JsonRecord } from "../../core/types.js";

const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

/** Address of a model for logs and messages, without user names, passwords and signatures. */
export function publicModelName(address: string): string {
  if (!isWebAddress(address) || !URL.canParse(address)) return address;
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}

/** Address of a file in a folder. A signature behind a "?" in the folder's address is kept. */
export function fileIn(folder: string, name: string): string {
  if (!isWebAddress(folder)) return `${folder.replace(/\/$/, "")}/${name}`;
  const url = new URL(folder);
  const path = name.split("/").map(encodeURIComponent).join("/");
  url.pathname = `${url.pathname.replace(/\/$/, "")}/${path}`;
  url.hash = "";
  return url.href;
}

function folderOf(address: string): string {
  if (!isWebAddress(address)) return address.replace(/[/\\][^/\\]*$/, "");
  const url = new URL(address);
  url.pathname = url.pathname.replace(/\/[^/]*$/, "");
  return url.href;
}

const pathOf = (address: string) => address.replace(/^file:\/\//i, "");

async function readDocument(address: string): Promise<unknown> {
  const { data } = await genericio.read(pathOf(address));
  return JSON.parse(data);
}

interface WeightGroup {
  paths: string[];
  weights: io.WeightsManifestEntry[];
}

const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === "object" && value !== null;

/** Whether a path leads into the model's folder. Weights may lie nowhere else. */
function isInside(path: unknown): path is string {
  if (typeof path !== "string" || path === "") return false;
  const isElsewhere = /^[/\\]|^[a-z][a-z0-9+.-]*:/i.test(path);
  return !isElsewhere && !path.split(/[/\\]/).includes("..");
}

function readManifest(document: unknown): WeightGroup[] {
  if (!Array.isArray(document)) throw new Error("The model has no list of its weights.");
  return document.map((entry: unknown) => {
    const { paths, weights } = isRecord(entry) ? entry : {};
    if (!Array.isArray(paths) || !Array.isArray(weights))
      throw new Error("The list of the model's weights is damaged.");
    const outside = paths.find((path) => !isInside(path));
    if (outside !== undefined)
      throw new Error(`The model keeps weights outside its folder: ${outside}`);
    return { paths, weights };
  });
}

const bytesOfType: Record<string, number> = {
  bool: 1,
  uint8: 1,
  uint16: 2,
  float16: 2,
  int32: 4,
  float32: 4,
  complex64: 8,
};

/** Size of a weight in bytes; NaN for texts, whose length is unknown. */
function bytesOf({ name, shape, dtype, quantization }: io.WeightsManifestEntry): number {
  const isShape =
    Array.isArray(shape) && shape.every((size) => Number.isInteger(size) && size >= 0);
  if (!isShape) throw new Error(`The model's weights ${name} have no size.`);
  const type = quantization?.dtype ?? dtype;
  return shape.reduce((product, size) => product * size, bytesOfType[type] ?? NaN);
}

async function readWeights(folder: string, { paths, weights }: WeightGroup) {
  const files = await Promise.all(
    paths.map((path) => genericio.read(pathOf(fileIn(folder, path)), true)),
  );
  const wanted = weights.reduce((sum, entry) => sum + bytesOf(entry), 0);
  const found = files.reduce((sum, { data }) => sum + data.length, 0);
  if (found < wanted)
    throw new Error(`The model's weights need ${wanted} bytes, but their files hold ${found}.`);
  return files.map(({ data }) => data.slice().buffer);
}

/**
 * Reads a model. The list of its weights is a file of its own or, from newer converters, part of
 * the file with the graph.
 */
export async function readModel(graph: string, manifest: string): Promise<io.ModelArtifacts> {
  const document = await readDocument(graph);
  if (!isRecord(document)) throw new Error("The model's graph is damaged.");
  const modelTopology = document.modelTopology ?? document;
  if (!isRecord(modelTopology) || !Array.isArray(modelTopology.node))
    throw new Error(
      "The model holds no graph. If it is stored as layers, please convert it to a graph model.",
    );
  const list = await readDocument(manifest).catch(() => document.weightsManifest);
  const groups = readManifest(list);
  const folder = folderOf(manifest);
  const weightData = await Promise.all(groups.map((group) => readWeights(folder, group)));
  return {
    modelTopology,
    signature: document.signature as object | undefined,
    weightSpecs: groups.flatMap(({ weights }) => weights),
    weightData: weightData.flat(),
  };
}
