/** What those who build the system for others may fill in; an empty text drops its sentence. */
export const buildSettings: Record<"pluginSources", string> = {
  /** The public address of the processing library's GPL plug-in. */
  pluginSources: "",
};
