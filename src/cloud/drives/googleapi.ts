/**
 * The types of Google's API library that this program uses. The library itself is loaded from
 * Google when needed.
 */
import type { JsonRecord } from "../../core/types.js";

/**
 * DriveModule reads lists and file details from `result`; uploadToDrive needs `status` and the
 * lower-case `location` header.
 */
export interface GoogleReply {
  result: JsonRecord;
  body: string;
  headers: Record<string, string>;
  status: number;
}

export interface GoogleRequest {
  path: string;
  method?: string;
  params?: Record<string, string | number>;
  headers?: Record<string, string>;
  body?: unknown;
}

interface PickerDocument {
  id: string;
  name: string;
  mimeType: string;
}

export interface PickerReply {
  action: string;
  /**
   * A reply can come without documents. createPicker takes a missing list as empty and ignores
   * replies whose action is not PICKED.
   */
  docs?: PickerDocument[];
}

interface DocsView {
  setIncludeFolders(flag: boolean): DocsView;
  setSelectFolderEnabled(flag: boolean): DocsView;
}

/**
 * The setters return a builder for chaining; createPicker shows the dialog by calling
 * `setVisible(true)` on what `build` returns.
 */
interface PickerBuilder {
  setOAuthToken(token: string): PickerBuilder;
  setDeveloperKey(key: string): PickerBuilder;
  setCallback(callback: (reply: PickerReply) => void): PickerBuilder;
  setOrigin(origin: string): PickerBuilder;
  addView(view: unknown): PickerBuilder;
  build(): { setVisible(flag: boolean): void };
}

/**
 * Both globals can be undefined because the script is loaded at run time. DriveModule.start waits
 * for the script and then for `gapi.load`, and the code that uses `!` on them depends on that
 * order.
 */
declare global {
  var gapi:
    | {
        load(modules: string, handlers: { callback(): void; onerror(): void }): void;
        client: {
          init(settings: JsonRecord): PromiseLike<void>;
          request(request: GoogleRequest): PromiseLike<GoogleReply>;
        };
        auth2: {
          getAuthInstance(): {
            isSignedIn: { get(): boolean };
            signIn(): PromiseLike<unknown>;
            currentUser: { get(): { getAuthResponse(): { access_token: string } } };
          };
        };
      }
    | undefined;
  var google:
    | {
        picker: {
          PickerBuilder: new () => PickerBuilder;
          DocsView: new (view: unknown) => DocsView;
          ViewId: { FOLDERS: unknown; DOCS: unknown };
          Action: { PICKED: string };
        };
      }
    | undefined;
}
