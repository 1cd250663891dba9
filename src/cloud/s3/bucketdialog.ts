/*
 * Shows a dialog with two tabs, one to choose or edit a stored bucket and one to enter a new one,
 * and hands the result to the function given to its constructor. The fields of the class hold the
 * state, and draw renders the whole body from them. The list of buckets comes from the browser's
 * store after the first drawing, so the tab is drawn again when it arrives. Confirming on either
 * tab ends in take, which stores the choice, switches this page and closes the dialog.
 */
import { html, render, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import "./bucketdialog.css";
import {
  bucketKeys,
  completeBucketInfo,
  newBucketKey,
  readBucket,
  readBucketInfo,
  readBuckets,
  storeBucket,
  storeCurrentBucket,
  type BucketInfo,
  type StoredBucket,
} from "./bucketrecords.js";

const consult = "consult AWSBuckets.md in the docs section of the repository.";

/**
 * The Record type makes the compiler demand a label and a help text for each key of BucketInfo.
 * The labels serve both the inputs and the table of the chosen bucket.
 */
const fields: Record<keyof BucketInfo, { label: string; help: string }> = {
  bucketName: {
    label: "Bucket Name",
    help: 'The full name of your bucket, e.g. "qivweb-test-bucket"',
  },
  identityPoolId: {
    label: "Identity Pool ID",
    help: `The Identity Pool ID will take the form region:identifier. For more info on how to find the ID, ${consult}`,
  },
  userPoolId: {
    label: "User Pool ID",
    help: 'The User Pool ID should take the form region:identifier, e.g. "us-east-1" followed by a series of letters and characters.',
  },
  appClientId: {
    label: "App Client ID",
    help: 'The App Client ID is the identifier for the App Client associated with your User Pool. It should be a 25 character string that you can find on the "App client settings" section of your User Pool settings.',
  },
  appWebDomain: {
    label: "App Web Domain",
    help: 'The App Web Domain is the URL at which you should authenticate with your User Pool, i.e. a web address ending in ".amazoncognito.com". Consult the User Pool section of AWSBuckets.md for more detail.',
  },
};

/** How many milliseconds longer than usual an alert stays. */
const alertTimeout = 2500;

const tell = (text: string) => webutil.createAlert(text, false, 0, alertTimeout);
const refuse = (reason: string) => webutil.showErrorModal("An error occured", reason);

const { createbutton } = webutil;

type Mark = (key: keyof BucketInfo) => TemplateResult | string;

/** The input fields of a bucket. `mark` gives what is shown after each label. */
function inputs(values: BucketInfo, mark: Mark = () => ""): TemplateResult[] {
  // The name of each input is its key, by which typedValues finds the value again. The ids are new
  // at each drawing, so the edit dialog can show the same fields while this one is open. With
  // live, lit-html compares with what the input really contains: if "" was rendered and the user
  // typed "abc", rendering "" again clears the input. Without it, "abc" would stay.
  return bucketKeys.map((key) => {
    const id = webutil.getuniqueid();
    return html`
      <div class="mb-2">
        <label for=${id}>${fields[key].label}:</label> ${mark(key)}
        <input class="form-control" id=${id} name=${key} .value=${live(values[key])} />
      </div>
    `;
  });
}

/**
 * Reads all inputs below the parent by their names. completeBucketInfo then keeps only the known
 * keys and sets missing ones to "".
 */
function typedValues(parent: HTMLElement): BucketInfo {
  const values = [...parent.querySelectorAll("input")].map(({ name, value }) => [name, value]);
  return completeBucketInfo(Object.fromEntries(values));
}

/** The dialog in which the user chooses, edits or adds a bucket. */
export class BucketDialog {
  private readonly modal = webutil.createmodal("AWS Buckets", "modal-lg qivweb-bucket-dialog");
  private tab: "select" | "enter" = "select";
  private awsstoredbuckets = new Map<string, StoredBucket>();
  /**
   * The key of the chosen bucket in the store. "" means none and is also the value of the empty
   * option.
   */
  private selected = "";
  /**
   * The values that the entry tab shows when drawn. Typing doesn't change them; they are set when
   * the user goes to the other tab, by an import and on closing.
   */
  private entry = completeBucketInfo(null);

  constructor(private readonly changeBuckets: (bucket: BucketInfo) => void) {
    // The buttons depend on the tab and are drawn in the body, so the footer isn't needed.
    this.modal.footer.remove();
    // Closing drops the choice and the typed values, but keeps the tab for the next time.
    this.modal.on("hidden", () => {
      this.selected = "";
      this.entry = completeBucketInfo(null);
    });
  }

  show(): void {
    // Goes through showTab even though the tab stays the same, because this also draws the body
    // and reads the stored buckets again.
    this.showTab(this.tab);
    this.modal.show();
  }

  private showTab(tab: typeof this.tab): void {
    // Must run before the tab is drawn, which removes the inputs. A name typed here is therefore
    // back when the user returns from the other tab.
    if (this.tab === "enter" && tab === "select") this.entry = typedValues(this.modal.body);
    this.tab = tab;
    this.modal.dialog.classList.toggle("qivweb-bucket-entry", tab === "enter");
    this.selected = "";
    this.draw();
    // The tab is already drawn with the buckets known so far, so the user needn't wait for the
    // store.
    if (tab === "select") void this.refresh();
  }

  private async refresh(): Promise<void> {
    try {
      this.awsstoredbuckets = await readBuckets();
    } catch (error) {
      // After a failure the previous list stays in use and is drawn again.
      console.log("Failed to read the buckets", error);
    }
    this.draw();
  }

  private draw(): void {
    const tab = (name: string, value: typeof this.tab) => html`
      <li class="nav-item" role="presentation">
        <button
          class="nav-link ${value === this.tab ? "active" : ""}"
          type="button"
          role="tab"
          aria-selected=${value === this.tab}
          @click=${() => this.showTab(value)}
        >
          ${name}
        </button>
      </li>
    `;
    render(
      html`
        <ul class="nav nav-tabs mb-3" role="tablist">
          ${tab("Select AWS Bucket", "select")} ${tab("Enter New Bucket", "enter")}
        </ul>
        <div role="tabpanel">
          ${this.tab === "select" ? this.createAWSBucketSelector() : this.createAWSBucketEntry()}
        </div>
      `,
      this.modal.body,
    );
  }

  private createAWSBucketSelector(): TemplateResult {
    const select = ({ target }: Event) => {
      this.selected = (target as HTMLSelectElement).value;
      // Drawing again shows the table for the new choice and enables or disables "Confirm".
      this.draw();
    };
    // The options carry the keys, not the names, so two stored buckets with the same name remain
    // distinct.
    const options = [...this.awsstoredbuckets].map(
      ([id, { bucketName }]) =>
        html`<option value=${id} ?selected=${id === this.selected}>${bucketName}</option>`,
    );
    // Undefined if nothing is chosen or the chosen key isn't in the list. Then there is no table,
    // and "Confirm" is disabled.
    const bucket = this.awsstoredbuckets.get(this.selected);
    const confirm = createbutton({
      name: "Confirm",
      type: "success",
      callback: () => bucket && this.take(bucket, "Changed to bucket ", ""),
    });
    webutil.enablebutton(confirm, bucket !== undefined);
    return html`
      <label class="d-block mb-3">
        Select a Bucket:
        <select class="form-select" .value=${this.selected} @change=${select}>
          <option value=""></option>
          ${options}
        </select>
      </label>
      ${bucket ? this.describe(bucket) : ""}
      <div class="d-flex gap-2">
        ${confirm} ${createbutton({ name: "Cancel", type: "danger", callback: this.modal.hide })}
        ${createbutton({
          name: "Enter New Bucket",
          type: "info",
          callback: () => this.showTab("enter"),
        })}
      </div>
    `;
  }

  private describe(bucket: StoredBucket): TemplateResult {
    const edit = createbutton({
      name: webutil.icon("pencil"),
      type: "info",
      // Passes only the key, because edit reads the record again. Another page may have changed it
      // since the list was read.
      callback: () => this.edit(bucket.id),
    });
    // The button shows only an icon, so screen readers need this name.
    edit.ariaLabel = "Edit this bucket";
    return html`
      <div class="table-responsive mb-3">
        <table class="table table-sm">
          <thead>
            <tr>
              ${bucketKeys.map((key) => html`<th scope="col">${fields[key].label}</th>`)}
              <td></td>
            </tr>
          </thead>
          <tbody>
            <tr>
              ${bucketKeys.map((key) => html`<td class="text-break">${bucket[key]}</td>`)}
              <td>${edit}</td>
            </tr>
          </tbody>
        </table>
      </div>
    `;
  }

  /**
   * Reads the record, waits for the edit dialog, stores the result and then refreshes the table.
   * storeBucket also makes the edited bucket the current one for pages opened later, while this
   * page keeps its bucket until the user confirms a choice.
   */
  private async edit(id: string): Promise<void> {
    try {
      const edited = await this.createAWSEditModal(await readBucket(id));
      if (!edited) return tell("Edit canceled");
      await storeBucket(edited);
      tell("Settings changed.");
      await this.refresh();
    } catch (error) {
      console.log("Failed to change the bucket", error);
    }
  }

  /** Lets the user edit a bucket. Null if the user cancels. */
  private createAWSEditModal(bucket: StoredBucket): Promise<StoredBucket | null> {
    return new Promise((resolve) => {
      // Stays null unless "Confirm" sets it. The promise is resolved only when the dialog is
      // hidden, so every way of closing it ends there, and closing without confirming counts as
      // cancel.
      let edited: StoredBucket | null = null;
      const modal = webutil.showDialog({
        title: "Edit Entry",
        message: html`${inputs(bucket)}`,
        size: "modal-sm",
        buttons: [
          {
            name: "Confirm",
            type: "success",
            // Keeping the id makes storeBucket replace the old record instead of adding a second
            // one.
            callback: () => (edited = { ...typedValues(modal.body), id: bucket.id }),
          },
          { name: "Cancel", type: "danger" },
        ],
      });
      modal.on("hidden", () => resolve(edited));
    });
  }

  private createAWSBucketEntry(): TemplateResult {
    const mark = (key: keyof BucketInfo) => html`
      <i
        class="bi bi-question-circle"
        tabindex="0"
        role="img"
        title=${fields[key].help}
        aria-label=${fields[key].help}
      ></i>
    `;
    const button = (name: string, type: webutil.WidgetStyle, callback: () => unknown) =>
      createbutton({ name, type, callback });
    return html`
      ${inputs(this.entry, mark)}
      <div class="d-flex flex-wrap gap-2 mt-3">
        ${button("Confirm", "success", () => this.enter())}
        ${button("Cancel", "danger", this.modal.hide)}
        ${button("Import", "primary", () => this.importBucket())}
        ${button("Select an Existing Bucket", "info", () => this.showTab("select"))}
      </div>
    `;
  }

  private enter(): void {
    const typed = typedValues(this.modal.body);
    for (const key of bucketKeys) typed[key] = typed[key].replaceAll(/\s/g, "");
    typed.appWebDomain = typed.appWebDomain.replace(/^https:\/\//, "");
    // All five values are required. After a refusal nothing is drawn, so the typed text stays in
    // the inputs.
    if (bucketKeys.some((key) => typed[key] === "")) {
      refuse("Please fill out all the required fileds");
      return;
    }
    const bucket = { ...typed, id: newBucketKey() };
    // Storing isn't awaited: the page switches to the bucket even if the browser refuses to keep
    // it.
    void this.keep(storeBucket(bucket));
    this.take(bucket, "Created bucket ", " and switched to it.");
  }

  private take(bucket: StoredBucket, before: string, after: string): void {
    void this.keep(storeCurrentBucket(bucket));
    this.changeBuckets(bucket);
    this.modal.hide();
    tell(`${before}${bucket.bucketName}${after}`);
  }

  /**
   * Waits for a storing operation that has already begun and only logs its failure, since the
   * bucket still works in this page.
   */
  private async keep(storing: Promise<void>): Promise<void> {
    try {
      await storing;
    } catch (error) {
      console.log("The browser doesn't keep the bucket", error);
    }
  }

  /** Fills in the values from a file. While there is no bucket, the file can't come from S3. */
  private importBucket(): void {
    const force = webfileutil.getMode() === "amazonaws" ? "local" : undefined;
    this.modal.hide();
    webfileutil.askForFile(
      { title: "Import a bucket description", suffix: "json", force },
      (file) => this.readDescription(file),
    );
  }

  private async readDescription(file: FileHandle): Promise<void> {
    try {
      const { data } = await genericio.read(file);
      // A text that isn't JSON or has none of the known keys gives empty values. From
      // {"bucketName": " b "} come "b" and four empty fields.
      const described = completeBucketInfo(readBucketInfo(data));
      for (const key of bucketKeys) this.entry[key] = described[key].trim();
    } catch (error) {
      console.log("Failed to read the description of a bucket", error);
    }
    // Set directly, so that showTab sees no move away from the entry tab and doesn't replace the
    // imported values with those of the inputs. This also runs after a failure, to bring the
    // dialog back.
    this.tab = "enter";
    this.show();
  }
}
