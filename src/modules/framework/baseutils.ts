/** Helpers that many modules use for their descriptions and runs. */
export * from "./descriptionitems.js";
export * from "./provenance.js";
export * from "./registrationutils.js";
