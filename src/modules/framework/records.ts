import { reasonText } from "../../core/reasontext.js";
import type { QivWebDataObject } from "../../dataobjects/qivweb_dataobject.js";

/** Objects by the `varname`s of a description. */
export type NamedObjects = Record<string, QivWebDataObject | null>;

/** Parameters by their `varname`s; panels give numbers and flags, command lines give texts. */
export type ParameterValues = Record<string, unknown>;

/** A run that failed, with the outputs that it had finished before. */
export class UnfinishedRun extends Error {
  constructor(
    reason: unknown,
    readonly outputs: NamedObjects,
  ) {
    super(reasonText(reason), { cause: reason });
  }
}

/** A record without a prototype, so that "__proto__" from outside is a key like any other. */
export function emptyRecord<Value>(): Record<string, Value> {
  return Object.create(null) as Record<string, Value>;
}
