import * as genericio from "../../core/qiv_genericio.js";
import type { CloudPick } from "../../core/qiv_genericio.js";
import type { Bytes, ReadResult } from "../../core/types.js";
import { confirmDialog } from "../../coreweb/qiv_webutil.js";
import { qiv_keystore } from "../qiv_keystore.js";
import { type DriveUpload, uploadToDrive } from "./driveuploads.js";
import type { GoogleReply, GoogleRequest } from "./googleapi.js";
import { vendorScript } from "./vendorscript.js";

const endpoint = "https://www.googleapis.com";
const discoveryDocument = `${endpoint}/discovery/v1/apis/drive/v3/rest`;
const fullAccess = `${endpoint}/auth/drive`;

/** The user's token is only sent to these hosts. */
const vendorHosts = /(^|\.)(google|googleapis|googleusercontent)\.com$/;

/** The largest number of files that the service lists at once. */
const pageSize = 1000;

const loadLibrary = vendorScript("https://apis.google.com/js/api.js");

export interface DriveFile {
  /** The address of the file's content. */
  path: string;
  id: string;
  name: string;
  mimeType: string;
}

interface NamedFile {
  id?: string;
  name?: string;
}

const filePath = (id: string) => `/drive/v3/files/${encodeURIComponent(id)}`;

/** The user's files at Google Drive. */
export class DriveModule {
  readonly clientid = qiv_keystore.GoogleDriveClientID;
  readonly apikey = qiv_keystore.GoogleDriveKey;
  readonly discoverydoc = [discoveryDocument];
  readonly scopes = fullAccess;
  private readonly promise = this.start();

  /** Resolves when the library has started. */
  isReady(): Promise<this> {
    return this.promise;
  }

  private async start(): Promise<this> {
    await loadLibrary();
    await new Promise<void>((callback, reject) => {
      const onerror = () => reject(new Error("error: could not initialize Google API"));
      gapi!.load("client:auth2:picker", { callback, onerror });
    });
    try {
      await gapi!.client.init({
        apiKey: this.apikey,
        clientId: this.clientid,
        discoveryDocs: this.discoverydoc,
        scope: this.scopes,
      });
    } catch (cause) {
      throw new Error(`drive client failed to initialize ${JSON.stringify(cause)}`, { cause });
    }
    return this;
  }

  /** Resolves once a user is signed in. */
  async wrapInAuth(): Promise<void> {
    const user = gapi!.auth2.getAuthInstance();
    if (!user.isSignedIn.get()) await user.signIn();
  }

  get token(): string {
    return gapi!.auth2.getAuthInstance().currentUser.get().getAuthResponse().access_token;
  }

  async request(request: GoogleRequest): Promise<GoogleReply> {
    return gapi!.client.request(request);
  }

  /** Shows the file picker. `callback` gets the files that the user picks. */
  createPicker(callback: (files: DriveFile[]) => void, showFolders = false): void {
    const { picker } = google!;
    const builder = new picker.PickerBuilder()
      .setOAuthToken(this.token)
      .setDeveloperKey(this.apikey)
      .setCallback(({ action, docs = [] }) => {
        if (action !== picker.Action.PICKED) return;
        const files = docs.map(({ id, name, mimeType }) => {
          return { path: `${endpoint}${filePath(id)}?alt=media`, id, name, mimeType };
        });
        callback(files);
      });
    if (showFolders) {
      const folders = new picker.DocsView(picker.ViewId.FOLDERS)
        .setIncludeFolders(true)
        .setSelectFolderEnabled(true);
      builder.addView(folders).setOrigin(`${location.protocol}//${location.host}`);
    } else {
      builder.addView(picker.ViewId.DOCS).setOrigin(location.href);
    }
    builder.build().setVisible(true);
  }

  async retrieveFile({ id }: { id: string }): Promise<GoogleReply> {
    try {
      return await this.request({ path: `${filePath(id)}?alt=media` });
    } catch (cause) {
      throw new Error("Google Drive retrieveFile encountered an error", { cause });
    }
  }

  /** Reads a file with the user's token. */
  async readFile<Binary extends boolean>(
    { id, name }: { id: string; name: string },
    isbinary: Binary,
  ): Promise<ReadResult<string | Bytes>> {
    const { result } = await this.request({ path: `/drive/v2/files/${encodeURIComponent(id)}` });
    const address = String(result.downloadUrl);
    const { protocol, hostname } = new URL(address);
    if (protocol !== "https:" || !vendorHosts.test(hostname)) {
      throw new Error(`${name} is not stored in Google Drive itself.`);
    }
    return isbinary
      ? genericio.readbinarydatafromurl(address, this.token, name)
      : genericio.readtextdatafromurl(address, this.token, name);
  }

  uploadFile(params: DriveUpload): Promise<string> {
    return uploadToDrive(params, (request) => this.request(request));
  }

  /** Lists all files of the user. */
  async createUserFileList(): Promise<{ list: DriveFile[] }> {
    const list: DriveFile[] = [];
    let pageToken = "";
    try {
      do {
        const params = { corpora: "user", pageSize, ...(pageToken && { pageToken }) };
        const { result } = await this.request({ path: "/drive/v3/files", params });
        for (const file of result.files as DriveFile[]) list.push(file);
        pageToken = String(result.nextPageToken ?? "");
      } while (pageToken);
    } catch (cause) {
      throw new Error("error fetching pages", { cause });
    }
    return { list };
  }

  /** Finds files by their names. If several have the same name, one of them is taken. */
  async identifyFiles(files: NamedFile[]): Promise<NamedFile[]> {
    const { list } = await this.createUserFileList();
    const { compare } = new Intl.Collator();
    const present = list.sort((a, b) => compare(a.name, b.name));
    const wanted = files.filter(({ id, name }) => !id && name) as { name: string }[];
    const matches = wanted
      .sort((a, b) => compare(a.name, b.name))
      .flatMap(({ name }) => {
        const at = present.findIndex((file) => compare(file.name, name) === 0);
        return at < 0
          ? []
          : present.splice(at, 1).map((file) => ({ id: file.id, name: file.name }));
      });
    return [...files.filter(({ id }) => id), ...matches];
  }

  /**
   * Finds files by their names. Downloads them, or with `outputobj` stores the list there.
   * @public
   */
  async parseAndFetch(
    files: NamedFile[],
    outputobj: { identifiedFiles?: NamedFile[] } | null = null,
  ): Promise<void> {
    try {
      const identified = await this.identifyFiles(files);
      if (outputobj) outputobj.identifiedFiles = identified;
      else for (const file of identified) await this.downloadFile({ file });
    } catch (error) {
      console.log("Failed to look files up at Google Drive", error);
    }
  }

  /** Saves a file of the drive on this machine. */
  async downloadFile({ file, files }: { file?: NamedFile; files?: NamedFile[] }): Promise<void> {
    const { id, name = "" } = file ?? files?.[0] ?? {};
    if (!id) return;
    try {
      const { data } = await this.readFile({ id, name }, true);
      await genericio.write({ filename: name, title: "", filters: [] }, data as Bytes, true);
      console.log("download complete");
    } catch (error) {
      console.log("download encountered an error ", error);
    }
  }

  /**
   * Saves all files of a folder, under their own names if the user wants that.
   * @public
   */
  async downloadFilesFromFolder(folder: string | { files: DriveFile[] }): Promise<void> {
    const id = typeof folder === "string" ? folder : folder.files[0].id;
    const path = `/drive/v2/files/${encodeURIComponent(id)}/children`;
    const { result } = await this.request({ path, params: { maxResults: pageSize } });
    const question = "Import filenames? Files will be given a default name otherwise.";
    const keepsNames = await confirmDialog(question);
    for (const child of result.items as { id: string }[]) {
      const { name } = keepsNames
        ? (await this.request({ path: filePath(child.id) })).result
        : { name: `${child.id.slice(0, 5)}.nii.gz` };
      await this.downloadFile({ file: { id: child.id, name: String(name) } });
    }
  }
}

let drive: DriveModule | null = null;

/** Connects to the drive. The page has only one connection. */
export function create(): Promise<DriveModule> {
  drive ??= new DriveModule();
  return drive.isReady();
}

function startedDrive(): DriveModule {
  if (drive) return drive;
  throw new Error("Google Drive was not started.");
}

/** Adds the content of text files to the pick, for callers that need it at once. */
async function addContent(pick: CloudPick & { data?: GoogleReply }): Promise<void> {
  if (pick.mimeType !== "text/plain" && pick.mimeType !== "application/json") return;
  try {
    pick.data = await startedDrive().retrieveFile(pick);
  } catch (error) {
    console.log("Google Drive retrieveFile returned an error", error);
  }
}

async function pickFile(
  filter: string,
  responseFunction: CloudPick["responseFunction"],
): Promise<CloudPick | CloudPick[]> {
  let files: DriveFile[];
  try {
    const started = startedDrive();
    await started.wrapInAuth();
    files = await new Promise((resolve) =>
      started.createPicker(resolve, filter.includes("folder")),
    );
  } catch (cause) {
    throw new Error("Google Drive pickFile encountered an error", { cause });
  }
  if (files.length === 0) throw new Error("Empty File List");
  const picks = files.map(({ path, ...file }) => {
    return { ...file, url: path, sourcetype: "Google", responseFunction };
  });
  const contents = Promise.all(picks.map(addContent));
  if (filter.includes("single")) return picks[0];
  await contents;
  return picks;
}

/**
 * Lets the user pick files to read. If the filter is "folder", a folder is picked. If it is
 * "single", the result is one file instead of a list.
 */
export function pickReadFile(filter: string): Promise<CloudPick | CloudPick[]> {
  return pickFile(filter, downloadFile as CloudPick["responseFunction"]);
}

/**
 * Lets the user pick a file in Google Drive to replace, or a folder to write to.
 * @public
 */
export function pickWriteFile(filter: string): Promise<CloudPick | CloudPick[]> {
  return pickFile(filter, uploadFile as CloudPick["responseFunction"]);
}

export function downloadFile(
  fileobject: CloudPick,
  isbinary = false,
): Promise<ReadResult<string | Bytes>> {
  return startedDrive().readFile(fileobject, isbinary);
}

export function uploadFile(
  { url, id, name, mimeType }: CloudPick,
  data: string | Bytes,
  isbinary = false,
): Promise<string> {
  return startedDrive().uploadFile({
    destination: { path: url, id, name, mimeType },
    upload: { data, mimeType: isbinary ? "application/octet-stream" : "image/png" },
  });
}
