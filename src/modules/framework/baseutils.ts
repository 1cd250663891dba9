/** What the descriptions and runs of many modules have in common. */
export * from "./descriptionitems.js";
export * from "./provenance.js";
export * from "./registrationutils.js";
