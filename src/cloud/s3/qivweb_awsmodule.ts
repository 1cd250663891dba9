/*
 * Lets the user choose files in an S3 bucket, and loads, saves, lists and deletes them. wrapInAuth
 * is the way in: it waits for the stored bucket, asks for one if there is none, signs in if
 * necessary and opens the file dialog. Signing in creates the S3Bucket with credentials that the
 * other operations reach through the bucket getter. The settings of the chosen bucket are kept
 * both here and in awsparameters, from which the sign-in takes them, so both must change together.
 */
import { openStream } from "../../core/blobfiles.js";
import { collectBytes, iscompressed } from "../../core/qiv_coregenericio.js";
import type { OpenedFile } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { Bytes, FileContent, ReadResult } from "../../core/types.js";
import type { FileRequest } from "../../coreweb/qiv_webfileutil.js";
import { createAlert } from "../../coreweb/qiv_webutil.js";
import { platform } from "#platform";
import { SimpleFileDialog } from "../filedialog/qivweb_simplefiledialog.js";
import { type DirectoryListing, QivBaseServerClient } from "../qiv_baseserverclient.js";
import { showTransfer } from "../transferdisplay.js";
import * as awsparameters from "./awsparameters.js";
import { BucketDialog } from "./bucketdialog.js";
import { type BucketInfo, completeBucketInfo, readCurrentBucket } from "./bucketrecords.js";
import { formatRawS3Files, S3Bucket, type S3Credentials } from "./s3bucket.js";
import { signIn } from "./signin.js";

/** How many milliseconds longer than usual an alert stays. */
const alertTimeout = 3000;

/**
 * Removes only leading slashes: "//data/a.json" becomes "data/a.json".
 */
const keyOf = (name: string) => name.replace(/^\/+/, "");

/** The common beginning of all keys in a folder; "" for the top of the bucket. */
function prefixOf(name: string): string {
  const key = keyOf(name);
  // "/data" and "data/" both give "data/", and "/" gives "". The final slash keeps a listing of
  // "data" from including "data2/a.json".
  return key === "" || key.endsWith("/") ? key : `${key}/`;
}

/** Accesses the files of an S3 bucket, once the user has signed in. */
export class AWSModule extends QivBaseServerClient {
  override hasGUI = true;
  protected override sourceName = "S3";
  currentAWS: BucketInfo | null = null;
  /** Whether the next request must sign in first. */
  refreshCredentials = true;
  private s3: S3Bucket | null = null;
  private credentials: S3Credentials | null = null;
  /**
   * Begins in the constructor, which can't wait for it. It doesn't reject, because
   * readStoredBucket catches its errors, so wrapInAuth can await it without a check.
   */
  private readonly started = this.readStoredBucket();
  private bucketMenuModal: BucketDialog | null = null;
  private fileDisplayModal: SimpleFileDialog | null = null;

  private async readStoredBucket(): Promise<void> {
    try {
      const stored = await readCurrentBucket();
      if (!stored) return;
      // Only the values in the record replace settings; the others keep the installation's
      // defaults.
      awsparameters.updateBucketInfo(stored);
      // These two have no default from the installation, so without them the user must choose a
      // bucket.
      if (stored.bucketName && stored.identityPoolId) this.currentAWS = completeBucketInfo(stored);
    } catch (error) {
      console.log("Failed to read the stored bucket", error);
    }
  }

  /** Sets the bucket of this page. */
  changeBuckets(bucket: BucketInfo): void {
    // Replaces the old access at once, so no later operation reaches the previous bucket. The new
    // one has no credentials until the next sign-in, which the flag below forces even if the old
    // credentials haven't expired.
    this.s3 = this.createS3(bucket.bucketName);
    this.currentAWS = completeBucketInfo(bucket);
    awsparameters.updateBucketInfo(this.currentAWS);
    this.refreshCredentials = true;
  }

  private createS3(bucketName: string, credentials: S3Credentials | null = null): S3Bucket {
    return new S3Bucket(bucketName, {
      region: awsparameters.RegionName,
      credentials: credentials ?? undefined,
    });
  }

  /** Shows the dialog in which the user chooses or adds a bucket. */
  createAWSBucketMenu(): void {
    this.bucketMenuModal ??= new BucketDialog((bucket) => this.changeBuckets(bucket));
    this.bucketMenuModal.show();
  }

  /**
   * Lets the user choose a file or a folder. First asks for a bucket and signs in, if necessary.
   */
  async wrapInAuth(request: FileRequest): Promise<void> {
    // Without this, a stored bucket that is still being read would look like none, and the menu
    // would open needlessly.
    await this.started;
    // The request ends here. After choosing a bucket, the user has to ask for the file again.
    if (!this.currentAWS) return this.createAWSBucketMenu();
    // Missing credentials or a missing expiry give -1, which is before any current time and so
    // leads to a sign-in.
    const expires = this.credentials?.expiration?.getTime() ?? -1;
    try {
      if (expires < Date.now() || this.refreshCredentials) await this.awsAuthUser();
    } catch (error) {
      return createAlert(reasonText(error), true);
    }
    await this.showFiles(request);
  }

  private async awsAuthUser(): Promise<void> {
    // The flag is cleared before the outcome is known. If the sign-in fails, the credentials are
    // still null, so the next request tries again.
    this.refreshCredentials = false;
    this.credentials = null;
    const cognitoParams = awsparameters.getCurrentCognitoParams();
    const identityPoolId = awsparameters.IdentityPoolId();
    const regionName = awsparameters.RegionName;
    this.credentials = await signIn(
      { regionName, identityPoolId, cognitoParams },
      async (idToken) => {
        // Loaded only when a sign-in needs it, which keeps it out of the page's first load.
        const library = await import("@aws-sdk/credential-provider-cognito-identity");
        const issuer = `cognito-idp.${regionName}.amazonaws.com/${cognitoParams.UserPoolId}`;
        const askForCredentials = library.fromCognitoIdentityPool({
          identityPoolId,
          logins: { [issuer]: idToken },
          clientConfig: { region: regionName },
        });
        return askForCredentials();
      },
    );
    this.s3 = this.createS3(awsparameters.BucketName(), this.credentials);
  }

  private async showFiles(request: FileRequest): Promise<void> {
    if (!this.fileDisplayModal) {
      this.fileDisplayModal = new SimpleFileDialog({ modalName: "Bucket Contents" });
      // The dialog is made once and lists folders through this module, whereas the callback below
      // is set anew for each request, so that the file goes to the latest caller.
      this.fileDisplayModal.fileListFn = (directory) => this.changeDirectory(directory);
    }
    this.fileDisplayModal.fileRequestFn = request.callback;
    try {
      // Lists the top folder before the dialog opens, so a failure gives an alert instead of an
      // empty dialog.
      const { data } = await this.changeDirectory();
      const top = { server: "amazonaws", startDirectory: "", rootDirectory: "" };
      this.fileDisplayModal.openDialog(data, { ...request, ...top });
    } catch (error) {
      createAlert(`Failed to list the bucket: ${reasonText(error)}`, true);
    }
  }

  private get bucket(): S3Bucket {
    if (this.s3) return this.s3;
    throw new Error("Please choose a file from S3 first, to sign in there.");
  }

  /** Lists a folder; "[Root]" stands for the top of the bucket. */
  async changeDirectory(pathname = ""): Promise<DirectoryListing> {
    // "[Root]" must be tested first, since prefixOf would turn it into a folder named "[Root]/".
    const path = pathname === "[Root]" ? "" : prefixOf(pathname);
    const { objects, prefixes } = await this.bucket.list(path);
    return { path, root: "", data: formatRawS3Files(objects, prefixes) };
  }

  private read(key: string) {
    return this.bucket.read(key, showTransfer(`Loading ${key}`));
  }

  async openFile(filename: string): Promise<OpenedFile> {
    const key = keyOf(filename);
    const { content, size } = await this.read(key);
    return openStream(content, key, size, iscompressed(key) && platform.codec);
  }

  override async downloadFile(
    filename: string,
    isbinary: boolean,
  ): Promise<ReadResult<string | Bytes>> {
    const key = keyOf(filename);
    // Text is decoded as UTF-8 directly from the content. Only binary files go through openFile,
    // which passes a codec for compressed names.
    if (!isbinary) {
      const { content } = await this.read(key);
      return { data: await new Response(content).text(), filename: key };
    }
    const file = await this.openFile(key);
    try {
      return { data: await file.readRest(), filename: key };
    } finally {
      await file.close();
    }
  }

  override async uploadFile(name: string, data: FileContent, isbinary = false): Promise<string> {
    const key = keyOf(name);
    // Accepts one piece or a list of them: "a" becomes ["a"], and ["a", "b"] stays as it is.
    const pieces = [data].flat();
    const content = isbinary
      ? await collectBytes(pieces as Uint8Array[], iscompressed(key))
      : new Blob(pieces as string[]);
    return this.store(key, content);
  }

  private async store(key: string, content: Blob): Promise<string> {
    const display = showTransfer(`Saving ${key}`);
    // The write reports no progress, so the size is shown once, with 0 for an unknown total.
    display.update(content.size, 0);
    try {
      await this.bucket.write(key, content);
    } catch (error) {
      createAlert(`Failed to upload ${key} to S3 bucket`, true, 0, alertTimeout);
      // The alert informs the user; rethrowing lets the caller know that nothing was saved.
      throw error;
    } finally {
      display.end();
    }
    createAlert(`Uploaded ${key} to S3 bucket successfully`, false, 0, alertTimeout);
    return key;
  }

  override async getFileSize(filename: string): Promise<number> {
    const key = keyOf(filename);
    // Lists the file's folder and looks for the exact key. "data/a.json" gives "data/"; for
    // "a.json" lastIndexOf returns -1, so the prefix is "", the top of the bucket.
    const { objects } = await this.bucket.list(key.slice(0, key.lastIndexOf("/") + 1));
    const found = objects.find((object) => object.key === key);
    if (!found) throw new Error("No file found");
    return found.size;
  }

  /** A bucket has no real folders. A folder exists if names of objects begin with it. */
  override async isDirectory(name: string): Promise<boolean> {
    const prefix = prefixOf(name);
    const { objects, prefixes } = await this.bucket.list(prefix);
    // The top counts as a folder even in an empty bucket. Any other name without entries throws
    // instead of giving false.
    if (prefix && objects.length + prefixes.length === 0) throw new Error("No file found");
    return true;
  }

  override async makeDirectory(name: string): Promise<string> {
    // Stores an empty object whose key ends with a slash, such as "data/new/", so that the folder
    // exists before it has files.
    return this.store(prefixOf(name), new Blob([]));
  }

  /** Deletes the files directly in the folder, but not those in its subfolders. */
  override async deleteDirectory(name: string): Promise<void> {
    const prefix = prefixOf(name);
    // An empty prefix would list the top of the bucket, and the next lines would delete the files
    // there.
    if (prefix === "") throw new Error("The top folder of a bucket can't be deleted.");
    const { objects } = await this.bucket.list(prefix);
    await this.bucket.remove(objects);
  }

  override async getMatchingFiles(pattern = "*"): Promise<string[]> {
    return this.bucket.match(pattern);
  }
}
