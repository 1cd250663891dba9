import { loadScriptModule } from "../../coreweb/qiv_webutil.js";

/** Loads a provider's script when it is needed first; a failure is tried again at the next need. */
export function vendorScript(address: string, attributes: Record<string, string> = {}) {
  let loaded: Promise<void> | null = null;
  return (): Promise<void> => {
    loaded ??= loadScriptModule(address, attributes).catch((error: unknown) => {
      loaded = null;
      throw error;
    });
    return loaded;
  };
}

/** Endings with their dots, as the providers' pickers want them. */
export function extensionList(suffix = ""): string[] {
  return suffix
    .split(",")
    .filter((ending) => ending !== "")
    .map((ending) => (ending.startsWith(".") ? ending : `.${ending}`));
}
