import { html } from "lit-html";
import type { FileRequest } from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { SimpleFileDialog } from "../filedialog/qivweb_simplefiledialog.js";
import type { DirectoryListing, TransferDisplay } from "../qiv_baseserverclient.js";
import { showTransfer } from "../transferdisplay.js";
import { ServerSilence } from "./qiv_asyncutils.js";
import { QivFileServerClient } from "./qiv_fileserverclient.js";
import { initialPort } from "./qiv_wsutil.js";

/** Milliseconds before the password is sent, so that the dialog can show that it is working. */
const passwordDelay = 10;

const bareHost = (address: string | null) =>
  (address ?? "").replace(/^ws:\/\//, "").replace(/\/$/, "");

interface ConnectDialog {
  modal: webutil.ModalDialog;
  host: HTMLInputElement;
  password: HTMLInputElement;
}

/** The client of the file server for pages. It asks for the password and shows folders. */
export class QivWebFileServerClient extends QivFileServerClient {
  override hasGUI = true;
  private fileDialog: SimpleFileDialog | null = null;
  private connectDialog: ConnectDialog | null = null;
  /** Whether a password was sent, or is about to be, and the server has not answered yet. */
  private awaitsVerdict = false;

  override alertEvent(name: string, error = false): void {
    webutil.createAlert(name, error);
  }

  override showTransfer(text: string): TransferDisplay {
    return showTransfer(text);
  }

  override retryAuthenticationDialog(): void {
    this.awaitsVerdict = false;
    if (!this.connectDialog) return;
    const { modal, password } = this.connectDialog;
    password.value = "";
    modal.titlediv.textContent = "Please try again";
    password.focus();
  }

  override showAuthenticationDialog(title: string | null = "Connect To QivWeb Server"): void {
    this.awaitsVerdict = false;
    this.connectDialog ??= this.createConnectDialog();
    const { modal, password } = this.connectDialog;
    password.value = "";
    if (title) modal.titlediv.textContent = title;
    modal.show();
    password.focus();
  }

  override hideAuthenticationDialog(): void {
    this.connectDialog?.modal.hide();
  }

  private createConnectDialog(): ConnectDialog {
    const modal = webutil.createmodal("", "modal-sm");
    modal.close.remove();
    const id = webutil.getuniqueid();
    const connect = (event: Event) => {
      event.preventDefault();
      this.connect(host.value.trim(), password.value);
    };
    const form = html`
      <form id=${id} @submit=${connect}>
        <label class="d-block mb-2">
          Host:
          <input class="form-control" name="host" value="localhost:${initialPort}" required />
        </label>
        <label class="d-block">
          Password:
          <input class="form-control" name="password" type="password" autocomplete="off" />
        </label>
      </form>
    `;
    modal.body.append(webutil.contentNode(form));
    const [host, password] = modal.body.querySelectorAll("input");
    const button = webutil.createbutton({ name: "Connect", type: "success", parent: modal.footer });
    button.type = "submit";
    button.setAttribute("form", id);
    webutil.createbutton({
      name: "Cancel",
      type: "danger",
      parent: modal.footer,
      callback: modal.hide,
    });
    // However the dialog is closed, the login that waits for it must end.
    modal.on("hidden", () => this.isLoggedIn() || this.cancelLogin());
    return { modal, host, password };
  }

  private connect(host: string, password: string): void {
    this.password = password;
    if (!this.isConnected() || bareHost(host) !== bareHost(this.hostname)) {
      this.hostname = host;
      this.connectToServer(`ws://${bareHost(host)}`);
    } else if (!this.awaitsVerdict) {
      // The password is sent only once. If the server has accepted it already, it would take a
      // second one as a command.
      setTimeout(() => this.sendPassword(password), passwordDelay);
    }
    this.awaitsVerdict = true;
  }

  /**
   * Lists a folder. Reports a missing answer to the user; all other failures have been reported
   * before.
   */
  override async requestFileList(
    ...request: Parameters<QivFileServerClient["requestFileList"]>
  ): Promise<DirectoryListing> {
    try {
      return await super.requestFileList(...request);
    } catch (error) {
      if (this.isLoggedIn() && error instanceof ServerSilence) {
        this.alertEvent("The file server does not answer.", true);
      }
      throw error;
    }
  }

  override showFileDialog(payload: DirectoryListing, opts: FileRequest): void {
    if (!this.fileDialog) {
      this.fileDialog = new SimpleFileDialog();
      this.fileDialog.fileListFn = (directory, show) => this.requestFileList(directory, show);
    }
    this.fileDialog.fileRequestFn = opts.callback;
    this.fileDialog.openDialog(payload.data, {
      ...opts,
      server: "server",
      startDirectory: payload.path,
      rootDirectory: payload.root,
    });
  }

  /** Lets the user choose a file of the server. Begins in the folder that the request suggests. */
  async choose(request: FileRequest): Promise<void> {
    await this.authenticate();
    // The folder may come from an image from the web or the local disk, which the server doesn't
    // know.
    const start = request.startDirectory;
    const isThere = start !== "" && (await this.isDirectory(start).catch(() => false));
    await this.requestFileList(isThere ? start : null, true, request);
  }
}
