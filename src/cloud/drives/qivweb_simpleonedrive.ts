/*
 * Lets the user choose a file in OneDrive or save one there, through the dialogs of the provider's
 * own script. Both functions first wait for that script, which is fetched on first use, and then
 * open a dialog. Their promises do not wait for the user's choice: results come through
 * `callback`, while cancelling does nothing and errors only go to the console.
 */
import { qiv_keystore } from "../qiv_keystore.js";
import { extensionList, vendorScript } from "./vendorscript.js";

interface PickedItems {
  value: { name: string; "@microsoft.graph.downloadUrl": string }[];
}

interface OneDrivePicker {
  open(options: {
    clientId?: string;
    action: "download";
    multiSelect: false;
    success(files: PickedItems): void;
    cancel(): void;
    error(reason: unknown): void;
    linkType: "direct";
    multiselect: false;
    filter?: string[];
  }): void;
  save(options: {
    clientId?: string;
    action: "save";
    file: string;
    fileName: string;
    openInNewWindow: false;
    advanced: object;
    success(files: unknown): void;
    progress(progress: unknown): void;
    cancel(): void;
    error(reason: unknown): void;
  }): void;
}

declare global {
  var OneDrive: OneDrivePicker | undefined;
}

const start = vendorScript("https://js.live.net/v7.2/OneDrive.js");

/** Lets the user pick a file. `callback` gets its address, with the file's name at the end. */
export async function pickReadFile(
  fileopts: { suffix?: string },
  callback: (address: string) => unknown,
): Promise<void> {
  // For example, `nii,.png` becomes `.nii` and `.png`. If the list is empty, the filter option is
  // left out below.
  const filter = extensionList(fileopts.suffix);
  // `OneDrive` may be undefined before the script has loaded, so the `!` below depends on this
  // wait.
  await start();
  OneDrive!.open({
    clientId: qiv_keystore.OneDriveKey,
    action: "download",
    multiSelect: false,
    // Only the first item is taken, as the dialog is opened for a single file.
    success: ({ value: [file] }) =>
      callback(`${file["@microsoft.graph.downloadUrl"]}?=realname=${file.name}`),
    cancel() {},
    error: (reason) => console.log("OneDrive could not open a file", reason),
    linkType: "direct",
    multiselect: false,
    ...(filter.length > 0 && { filter }),
  });
}

/**
 * Saves the file at an address in the user's OneDrive.
 * @public
 */
export async function pickWriteFile(
  url: string,
  filename: string,
  callback: (message: string, files: unknown) => unknown,
): Promise<void> {
  await start();
  OneDrive!.save({
    clientId: qiv_keystore.OneDriveKey,
    action: "save",
    file: url,
    fileName: filename,
    openInNewWindow: false,
    advanced: {},
    success: (files) => callback("done", files),
    progress: (progress) => console.log("Saved", progress),
    cancel() {},
    error: (reason) => console.log("error", reason),
  });
}
