import { loadScriptModule } from "../../coreweb/qiv_webutil.js";

/**
 * Makes a function that loads a provider's script when it is first called. If loading fails, the
 * next call tries again.
 */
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

/** Splits a list of file extensions. Each begins with a dot, as the providers' pickers require. */
export function extensionList(suffix = ""): string[] {
  return suffix
    .split(",")
    .filter((ending) => ending !== "")
    .map((ending) => (ending.startsWith(".") ? ending : `.${ending}`));
}
