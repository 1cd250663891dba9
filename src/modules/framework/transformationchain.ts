import type { QivWebBaseTransformation } from "../../dataobjects/qivweb_basetransformation.js";
import { QivWebTransformationCollection } from "../../dataobjects/qivweb_transformationcollection.js";

/** One that applies all that are given, the first of them first; null without a first one. */
export function chainTransformations([
  first,
  ...others
]: readonly (QivWebBaseTransformation | null)[]): QivWebBaseTransformation | null {
  if (!first || others.every((transformation) => !transformation)) return first;
  const chain = new QivWebTransformationCollection();
  for (const transformation of [first, ...others])
    if (transformation) chain.addTransformation(transformation);
  return chain;
}
