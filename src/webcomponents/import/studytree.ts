/** The images of a study as a tree, and the study files that store it. */
import { filenameWindowsToUnix } from "../../core/qiv_util.js";
import type { JsonRecord, JsonValue } from "../../core/types.js";

/** The kinds of scans, with the names under which people choose them. */
export const tags: Record<string, string> = {
  image: "Image",
  task: "Task Run",
  rest: "Rest Run",
  dwi: "DWI",
  "3danat": "3DAnat",
  "2danat": "2DAnat",
};

/** A file or folder in the tree. Study files store it in this form. */
export interface StudyNode {
  /** The name of the file or folder, without its path. */
  text: string;
  type?: string;
  children?: StudyNode[];
  tag?: string;
}

export interface Study {
  /** The folder of the study, with "/" between the parts of its path. */
  baseDirectory: string;
  contents: StudyNode[];
}

/** The tree of files that lie below a folder. */
export function treeOfFiles(files: string[], baseDirectory: string): StudyNode[] {
  const top: StudyNode[] = [];
  /**
   * The content of each folder by its path. Without this map, studies with many thousands of files
   * would take long.
   */
  const folders = new Map([["", top]]);
  for (const file of files) {
    const parts = filenameWindowsToUnix(file).replace(baseDirectory, "").split("/");
    if (parts[0] === "") parts.shift();
    const text = parts.pop() ?? "";
    let [path, level] = ["", top];
    for (const name of parts) {
      path += `/${name}`;
      let children = folders.get(path);
      if (!children) {
        children = [];
        folders.set(path, children);
        level.push({ text: name, type: "directory", children });
      }
      level = children;
    }
    const isPicture = ["gz", "nii"].includes(text.split(".").at(-1)!);
    level.push({ text, type: isPicture ? "picture" : "file" });
  }
  return top.length === 1 && top[0].text === "" ? (top[0].children ?? []) : top;
}

/**
 * Describes the place and the tag of each file in one text, to tell whether something has changed.
 * The order of the files doesn't matter, and a missing tag is the same as the default one.
 */
export function describeTree(nodes: StudyNode[]): string {
  const describe = (node: StudyNode, path: string): string[] => {
    const name = `${path}/${node.text}`;
    const below = (node.children ?? []).flatMap((child) => describe(child, name));
    return [`${name}/${node.tag ?? "image"}`, ...below];
  };
  return nodes.flatMap((node) => describe(node, "")).sort().join("\n"); // prettier-ignore
}

/** Whether a name from a study file is safe: it must not lead to another folder. */
function isFileName(name: unknown): name is string {
  return typeof name === "string" && !/[/\\]|&&/.test(name) && name !== "..";
}

function readNode(record: JsonValue): StudyNode {
  const node = record as JsonRecord | null;
  if (!isFileName(node?.text))
    throw new Error(`"${String(node?.text)}" can't be the name of a file.`);
  const children = node!.children;
  return {
    ...node,
    text: node!.text as string,
    type: typeof node!.type === "string" ? node!.type : undefined,
    tag: typeof node!.tag === "string" ? node!.tag : undefined,
    children: Array.isArray(children) ? children.map(readNode) : undefined,
  };
}

/** Reads a study file, whose contents may also be a list of file names. */
export function readStudy(text: string): Study {
  const document = JSON.parse(text) as JsonRecord | null;
  const { baseDirectory, contents } = document ?? {};
  const base = typeof baseDirectory === "string" ? baseDirectory : "";
  if (!Array.isArray(contents)) throw new Error("The file holds no study.");
  if (base.includes("&&") || base.split(/[/\\]/).includes("..")) {
    throw new Error(`"${base}" can't be the folder of a study.`);
  }
  const files = contents.filter((entry) => typeof entry === "string");
  const isList = files.length > 0 && files.length === contents.length;
  const nodes = isList ? treeOfFiles(files, base) : contents;
  return { baseDirectory: base, contents: nodes.map((node) => readNode(node as JsonValue)) };
}

/** The date and time in a form that file names can have. */
export function parseDate(date: Date): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = `${date.getFullYear()}-${date.getMonth() + 1}-${two(date.getDate())}`;
  return `${day}T${[date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join("_")}`;
}

/** Gives a path the ending ".study". It replaces the part after the first dot, if there is one. */
export function asStudyFile(path: string): string {
  const start = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1;
  const [name, extension, ...rest] = path.slice(start).split(".");
  const kept = extension === "STUDY" ? extension : "study";
  return path.slice(0, start) + [name, kept, ...rest].join(".");
}

/** Writes a number of bytes in a short form: 4100 becomes "4.1KB". */
export function formatSize(bytes: number): string {
  const units = ["KB", "MB", "GB"];
  const power = bytes > 1e9 ? 2 : bytes > 1e6 ? 1 : 0;
  return `${Math.round((bytes / 1000 ** (power + 1)) * 10) / 10}${units[power]}`;
}
