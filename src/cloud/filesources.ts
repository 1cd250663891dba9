/** Registers the remote sources of files for all functions that load and save. */
import { html } from "lit-html";
import { platform } from "#platform";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import { type FileRequest, registerFileSource } from "../coreweb/qiv_webfileutil.js";
import { createAlert } from "../coreweb/qiv_webutil.js";
import * as driveModule from "./drives/qivweb_drivemodule.js";
import * as simpledropbox from "./drives/qivweb_simpledropbox.js";
import * as simpleonedrive from "./drives/qivweb_simpleonedrive.js";
import { QivWebFileServerClient } from "./fileserver/qivweb_fileserverclient.js";
import { qiv_keystore } from "./qiv_keystore.js";
import { AWSModule } from "./s3/qivweb_awsmodule.js";

/** Logs why no file was chosen. If something went wrong, the user has already been told. */
function logFailure(error: unknown): void {
  console.log("No file was chosen:", error);
}

/**
 * The connection is made before the picker opens. If that fails, the user sees an alert and the
 * error is rethrown, so no picker appears and the caller's logFailure writes it to the log.
 */
async function chooseFromGoogleDrive({ callback }: FileRequest): Promise<void> {
  try {
    await driveModule.create();
  } catch (error) {
    createAlert("Failed to intitialize google drive connection", true);
    throw error;
  }
  // Takes a single file as well as a list: both "a" and ["a", "b"] become a flat list, whose first
  // element "a" goes to the callback.
  const [pick] = [await driveModule.pickReadFile("")].flat();
  callback(pick);
}

/** Cloud drives are only offered if the installation has a key for them. */
const hasKey = (key: string) => () => (qiv_keystore[key]?.length ?? 0) > 1;

// The desktop edition gets none of the five sources below.
if (platform.environment !== "desktop") {
  // Both open and getClient use this one client, so the state it gains while a file is chosen is
  // still there for later loads and saves.
  const fileServer = new QivWebFileServerClient();
  registerFileSource({
    value: "server",
    text: "Qivara Web File Server Helper",
    kind: "server",
    isAvailable: () => true,
    open: (request) => void fileServer.choose(request).catch(logFailure),
    getClient: () => fileServer,
    help: html`
      The Qivara Web File Server Helper is a program on your own machine. It comes in the package of
      command-line tools, <code>qivwebnode</code>, whose folder
      <code>qivwebnode/serverconfig</code> holds the instructions. It needs version 10.x of
      <a href="https://nodejs.org/en/download/" target="_blank" rel="noopener">Node.js</a>. Use it
      with care: whoever knows its password can read and change your files.
    `,
  });

  let buckets: AWSModule | null = null;
  // The module is made at the first use, because its constructor already starts to read the stored
  // bucket. Later calls get the same module and so keep its sign-in.
  const getBuckets = () => (buckets ??= new AWSModule());
  registerFileSource({
    value: "amazonaws",
    text: "Amazon S3",
    kind: "bucket",
    // The preference is read at each call, so a change counts without a new registration. Only the
    // boolean true enables S3, not a text such as "true".
    isAvailable: () => userpreferences.getItem("enables3") === true,
    // Needs no logFailure, because wrapInAuth itself turns a failed sign-in or listing into an
    // alert.
    open: (request) => void getBuckets().wrapInAuth(request),
    getClient: getBuckets,
    configure: () => getBuckets().createAWSBucketMenu(),
  });
  registerFileSource({
    value: "dropbox",
    text: "Dropbox (Load Only)",
    kind: "picker",
    isAvailable: hasKey("DropboxAppKey"),
    open: (request) => void simpledropbox.pickReadFile(request, request.callback).catch(logFailure),
  });
  registerFileSource({
    value: "googledrive",
    text: "Google Drive (Load Only)",
    kind: "picker",
    isAvailable: hasKey("GoogleDriveKey"),
    open: (request) => void chooseFromGoogleDrive(request).catch(logFailure),
  });
  registerFileSource({
    value: "onedrive",
    text: "OneDrive (Load Only)",
    kind: "picker",
    isAvailable: hasKey("OneDriveKey"),
    open: (request) =>
      void simpleonedrive.pickReadFile(request, request.callback).catch(logFailure),
  });
}
