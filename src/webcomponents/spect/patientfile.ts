/** Writes the data of a patient to files, and reads them again. */
import type { Vec3 } from "../../core/types.js";
import { storeImage, type ImageStorage } from "../../coreweb/stateimages.js";
import { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebDataObjectCollection } from "../../dataobjects/qivweb_dataobjectcollection.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import type { SpectCluster } from "../../algorithms/spect/spectstatistics.js";
import {
  imageSlots,
  resultSlots,
  savedSlots,
  xformSlots,
  type SpectState,
} from "../../modules/spect/spectsteps.js";

type Patient = Pick<SpectState, (typeof savedSlots)[number] | "patient_name" | "patient_number">;
type Results = Pick<SpectState, "patient_name" | "patient_number" | "hyper" | "hypo">;

/**
 * The name of a patient's file. The patient's name may contain anything, but must not lead to
 * another folder.
 */
export function patientFileName(
  { patient_name, patient_number }: Results,
  extension: string,
): string {
  return `${patient_name}_${patient_number}.${extension}`
    .trim()
    .replaceAll(" ", "_")
    .replaceAll(/[/\\\p{Cc}]|^\.+/gu, "_");
}

/**
 * Protects a text in a table: spreadsheets take a text that begins with one of these signs for a
 * formula.
 */
function tableText(text: string): string {
  const line = text.replaceAll(/[\r\n]+/g, " ");
  return /^\s*[=+\-@]/.test(line) ? `'${line}` : line;
}

/** The clusters as a CSV table. */
export function resultsTable({ patient_name, patient_number, hyper, hypo }: Results): string {
  const rows = Object.entries({ Hyper: hyper, Hypo: hypo }).flatMap(([mode, clusters]) =>
    (clusters ?? []).map(({ index, coords, size, clusterPvalue, correctPvalue, maxt }) => {
      const pvalues = [clusterPvalue, correctPvalue].map((p) => p.toFixed(8));
      return [mode, index, ...coords, size, ...pvalues, maxt.toFixed(3)].join();
    }),
  );
  return [
    `Name, ${tableText(patient_name)}, Number, ${tableText(patient_number)}`,
    "Mode,Index,I,J,K,Size,clusterP,correctedP,maxT-score",
    ...rows,
    "",
  ].join("\n");
}

/** A number for each image, transformation or list, by which `describeContent` tells them apart. */
const numbers = new WeakMap<object, number>();
let lastNumber = 0;

function numberOf(part: object | null): number {
  if (!part) return 0;
  if (!numbers.has(part)) numbers.set(part, ++lastNumber);
  return numbers.get(part)!;
}

/**
 * Describes the content of these slots as a text, to tell whether something has changed. It
 * compares objects and not their voxels, which would take long.
 */
export function describeContent(
  patient: Patient,
  slots: readonly (typeof savedSlots)[number][],
): string {
  return slots.map((slot) => numberOf(patient[slot])).join();
}

/** Makes the record for a state file. Without images all of its entries are empty. */
export function storePatient(patient: Patient, storeImages: ImageStorage): Record<string, unknown> {
  const store = (value: Patient[(typeof savedSlots)[number]]) => {
    if (!storeImages || !value) return "";
    if (Array.isArray(value)) return value;
    return value instanceof QivWebImage ? storeImage(value, storeImages) : value.serializeToJSON();
  };
  return {
    ...(storeImages && { name: patient.patient_name, number: patient.patient_number }),
    ...Object.fromEntries(savedSlots.map((slot) => [slot, store(patient[slot])])),
  };
}

function readCluster(record: unknown): SpectCluster {
  const fields = Object(record) as Record<string, unknown>;
  const number = (value: unknown): number => {
    if (typeof value === "number" && Number.isFinite(value)) return value;
    throw new Error("A cluster lacks a number.");
  };
  if (!Array.isArray(fields.coords)) throw new Error("A cluster lacks its place.");
  return {
    index: number(fields.index),
    size: number(fields.size),
    coords: [0, 1, 2].map((axis) => number((fields.coords as unknown[])[axis])) as Vec3,
    clusterPvalue: number(fields.clusterPvalue),
    correctPvalue: number(fields.correctPvalue),
    maxt: number(fields.maxt),
    string: typeof fields.string === "string" ? fields.string : "",
  };
}

/**
 * Reads a list of clusters. Gives null if any of them is invalid: a table without it would mislead.
 */
function readClusters(list: unknown): SpectCluster[] | null {
  if (!Array.isArray(list)) return null;
  try {
    return list.map(readCluster);
  } catch (error) {
    console.log("---- A list of clusters can't be read", error);
    return null;
  }
}

/** Reads the record of a state file. Parts that are missing or invalid become null. */
export function readPatient(record: object): Patient {
  const stored = record as Record<string, unknown>;
  const parse = (slot: string, type: string) => {
    const text = stored[slot];
    return typeof text === "string" && text
      ? QivWebDataObjectCollection.parseObject(text, type)
      : null;
  };
  const readImage = (slot: string) => {
    const value = stored[slot];
    const object = value instanceof QivWebImage ? value : parse(slot, "image");
    return object instanceof QivWebImage ? object : null;
  };
  const readTransformation = (slot: string) => {
    const object = parse(slot, "transform");
    return object instanceof QivWebBaseTransformation ? object : null;
  };
  const readAll = <Name extends string, Value>(
    slots: readonly Name[],
    read: (slot: Name) => Value,
  ) => Object.fromEntries(slots.map((slot) => [slot, read(slot)])) as Record<Name, Value>;
  return {
    patient_name: String(stored.name ?? ""),
    patient_number: String(stored.number ?? 0),
    ...readAll(imageSlots, readImage),
    ...readAll(xformSlots, readTransformation),
    ...readAll(resultSlots, (slot) => readClusters(stored[slot])),
  };
}
