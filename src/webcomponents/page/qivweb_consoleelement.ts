import { reasonText } from "../../core/reasontext.js";
import * as genericio from "../../core/qiv_genericio.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { QivWebDialogElement } from "./qivweb_dialogelement.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-console": ConsoleElement;
  }
}

type LogFunction = typeof console.log;

/** The page's own log function while a console replaces it. Only one console at a time does so. */
let original: LogFunction | null = null;

/** Replaces typed arrays by their type. The voxels of an image would fill many megabytes. */
function withoutVoxels(_key: string, part: unknown): unknown {
  return ArrayBuffer.isView(part) ? Object.prototype.toString.call(part) : part;
}

/** The value as JSON, or only its type if JSON can't express it. */
function describe(value: unknown): string {
  if (value instanceof Error) return String(value);
  try {
    return JSON.stringify(value, withoutVoxels) ?? typeof value;
  } catch {
    return Object.prototype.toString.call(value);
  }
}

/** A floating dialog that collects what the page logs for as long as it is open. */
export class ConsoleElement extends QivWebDialogElement {
  private readonly consoletext = document.createElement("pre");

  constructor() {
    super();
    this.create("Console", 500, 350, 100, 60, 1000, true);
    this.removeCloseButton();
    this.consoletext.className = "qivconsoletext";
    // Lets users scroll the text with the keyboard.
    this.consoletext.tabIndex = 0;
    this.getWidget()!.append(this.consoletext);
    const parent = this.getFooter()!;
    webutil.createbutton({
      name: "Clear",
      type: "primary",
      parent,
      callback: () => this.clearalltext(),
    });
    webutil.createbutton({
      name: "Save",
      type: "primary",
      parent,
      callback: () => this.savetext(),
    });
  }

  clearalltext(): void {
    this.consoletext.replaceChildren();
  }

  addtext(line: string): void {
    this.consoletext.append(`${line}\n`);
  }

  async savetext(): Promise<void> {
    const request = {
      filename: "qivlog.txt",
      title: "Select file to export console in",
      filters: [{ name: "Text Files", extensions: ["txt"] }],
    };
    try {
      const saved = await genericio.write(request, this.consoletext.textContent);
      if (saved) webutil.createAlert(`Log saved in ${saved})`);
    } catch (error) {
      const reason = reasonText(error);
      webutil.createAlert(`Failed to save log (${reason})`, true);
    }
  }

  override show(capture = true): void {
    super.show();
    this.replacesystemprint(capture);
  }

  override hide(): void {
    super.hide();
    this.replacesystemprint(false);
  }

  addtomenu(menu: HTMLElement): void {
    webutil.createMenuItem(menu, "Show Console", () => this.show());
  }

  /** @public */
  addtomenubar(menubar: HTMLElement): void {
    this.addtomenu(webutil.createTopMenuBarMenu("Help", menubar));
  }

  /** Starts or stops showing the page's log here. Its lines still reach the browser's own console. */
  replacesystemprint(doreplace = true): void {
    if (doreplace && !original) {
      console.log("++++ The console shows the log from here on");
      const log = console.log;
      original = log;
      console.log = (...values: unknown[]) => {
        this.addtext(values.map((value) => `${describe(value)} `).join(""));
        log(...values);
      };
    } else if (!doreplace && original) {
      console.log = original;
      original = null;
    }
  }
}

webutil.defineElement("qivweb-console", ConsoleElement);
