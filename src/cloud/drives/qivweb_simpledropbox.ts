import { qiv_keystore } from "../qiv_keystore.js";
import { extensionList, vendorScript } from "./vendorscript.js";

interface DropboxDropIns {
  choose(options: {
    success(files: { link: string; name: string }[]): void;
    cancel(): void;
    linkType: "direct";
    multiselect: false;
    extensions?: string[];
  }): void;
  save(options: {
    files: { url: string; filename: string }[];
    success(): void;
    progress(fraction: number): void;
    cancel(): void;
    error(message: string): void;
  }): void;
}

declare global {
  var Dropbox: DropboxDropIns | undefined;
}

const start = vendorScript("https://www.dropbox.com/static/api/2/dropins.js", {
  id: "dropboxjs",
  "data-app-key": qiv_keystore.DropboxAppKey,
});

/** Lets the user pick a file. `callback` gets its address, with the file's name at the end. */
export async function pickReadFile(
  fileopts: { suffix?: string },
  callback: (address: string) => unknown,
): Promise<void> {
  const extensions = extensionList(fileopts.suffix);
  await start();
  Dropbox!.choose({
    success: ([{ link, name }]) => callback(`${link}?=realname=${name}`),
    cancel() {},
    linkType: "direct",
    multiselect: false,
    // Without this option all files can be chosen.
    ...(extensions.length > 0 && { extensions }),
  });
}

/**
 * Saves the file at an address in the user's Dropbox.
 * @public
 */
export async function pickWriteFile(
  url: string,
  filename: string,
  callback: (message: string) => unknown,
): Promise<void> {
  await start();
  Dropbox!.save({
    files: [{ url, filename }],
    success: () => callback("Success! Files saved to your Dropbox."),
    progress: (fraction) => console.log("Saved", fraction),
    cancel() {},
    error: (message) => console.log("Dropbox could not save", message),
  });
}
