/*
 * Imports scanner studies into a folder of converted images, and keeps a list in which the user
 * tags what each image shows. A list comes from a conversion or from a job file; both replace the
 * old one through `replaceList` and add rows with `addTableRow`. `joblist`, `folder` and `tagging`
 * belong together and change together. The array itself serves as the identity of a list: long
 * tasks remember it and stop adding rows once another array has taken its place. Tags live in
 * memory until `savejob` writes them, so unsaved tagging is held as work while the element is
 * connected.
 */
import { html, nothing, render } from "lit-html";
import { platform } from "#platform";
import * as genericio from "../../core/qiv_genericio.js";
import type { FileHandle } from "../../core/qiv_genericio.js";
import { reasonText } from "../../core/reasontext.js";
import type { JsonRecord } from "../../core/types.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as webfileutil from "../../coreweb/qiv_webfileutil.js";
import { QivWebPanel } from "../../coreweb/qivweb_panel.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import {
  finishBeforeLeaving,
  holdWork,
  replaceWork,
  saveWork,
  startWork,
} from "../../coreweb/unsavedwork.js";
import { QivWebImage } from "../../dataobjects/qivweb_image.js";
import { misacUtil } from "../../modules/import/misacutil.js";
import { addEnding, writeInTurn } from "../../modules/import/newfiles.js";
import {
  formatJob,
  isAbsolute,
  jobFormat,
  readEntries,
} from "../../modules/import/paravisionjob.js";
import {
  getMatchingFilenames,
  readMultiple,
  startLog,
} from "../../modules/import/qiv_asyncreadbruker.js";
import { requirePartner } from "../page/partners.js";
import type { ViewerLayoutElement } from "../page/qivweb_viewerlayoutelement.js";
import type { StudyImport } from "../viewer/pagetools.js";
import type { Viewer } from "../viewer/viewer.js";
import { loadImage } from "../viewer/choices.js";
import { guessLabel, imagelabels } from "./imagekinds.js";
import "./import.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-paravisionimportelement": ParavisionImportElement;
  }
}

/** An image in the list. `image` and `details` are full paths. */
interface Series {
  /**
   * Shown in the list, and used to guess a tag when none is given.
   */
  name: string;
  image: string;
  /** The file with a text about the series; empty if there is none. */
  details: string;
  /**
   * Can be a text outside `imagelabels`, because a job file may bring its own. Such a tag stays
   * until the user picks another.
   */
  tag: string;
  /** The tag that the image had when it was added to the list. */
  firstTag: string;
}

/** The user's work on a list: the tags of its images. Only a job file keeps them. */
const startTagging = (list: Series[]) =>
  startWork("The tagging of the images", () =>
    list.map(({ tag, firstTag }, i) => (tag === firstTag ? "" : `${i}:${tag};`)).join(""),
  );

/** Milliseconds in which the page closes one system dialog before it opens the next. */
const pause = 100;
/**
 * A wait also hands control back to the browser, which `internalimportfiles2` uses to let progress
 * messages appear.
 */
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/**
 * The path is normalized first, so that two spellings of one folder compare as equal in `savejob`.
 */
const folderOf = (file: string) =>
  genericio.getDirectoryName(genericio.getNormalizedFilename(file));

const jobFiles = { filters: [{ name: "JSON Files", extensions: ["json"] }], suffix: "json" };

/** The values of `qivformat` in job files that can be read. */
const jobFormats = [jobFormat, "DICOMImport"];

const webNotice = html`
  <h4>For your information</h4>
  <p>Since you running this appication as a web-application, you will need to:</p>
  <ol class="mb-0">
    <li>
      Start an instance of the Qivara Web File Server to allow you to access files from disk
      directly.
    </li>
    <li>Set this as the file source using the "Set FileSource" option under the "Help" menu.</li>
  </ol>
`;

/**
 * Converts studies of ParaVision scanners, and lists the images so that the user can say what they
 * show.
 * @attr qiv-viewerid selector of the first viewer
 * @attr qiv-viewerid2 selector of the second viewer
 * @attr qiv-layoutwidgetid selector of the layout that takes the panels
 */
export class ParavisionImportElement extends HTMLElement implements StudyImport {
  /**
   * The position is the number that `openFile` takes: 0 for the first viewer and 1 for the second.
   */
  private viewers: Viewer[] = [];
  /**
   * Null until the first connection. Being set, it also shows that the panels and buttons have
   * been made.
   */
  private listPanel: QivWebPanel | null = null;
  /**
   * A new list gets a new array; this one is not emptied for reuse. A running import could not
   * tell otherwise that its list is gone.
   */
  private joblist: Series[] = [];
  /** The folder of the images in the list; empty if there is no list. */
  private folder = "";
  /**
   * Watches one particular array, so it has to be made again whenever `joblist` is replaced.
   */
  private tagging = startTagging(this.joblist);
  private connection = new AbortController();
  /**
   * Created once and kept, so that the list is drawn into the same element each time.
   */
  private readonly table = webutil.creatediv({ classname: "qivserieslist" });

  connectedCallback(): void {
    this.viewers = ["qiv-viewerid", "qiv-viewerid2"].map((name) => requirePartner(this, name));
    this.connection = new AbortController();
    // The function reads `tagging` when it is called, and so finds the work of the present list
    // even after a replacement.
    holdWork(() => [this.tagging], this.connection.signal);
    // On a later connection the panels exist already, and building them again would double them.
    if (this.listPanel) return;
    const layout = requirePartner<ViewerLayoutElement>(this, "qiv-layoutwidgetid");
    this.listPanel = new QivWebPanel(layout, {
      name: "Converted Images",
      width: 370,
      mode: "sidebar",
      dual: true,
    });
    this.listPanel.getWidget().append(this.table);
    // Draws the table with its "Nothing imported yet!" row before there is a list.
    this.showList();
    const panel = new QivWebPanel(layout, { name: "Paravision Import", permanent: true });
    this.createButtons(panel.getWidget());
    panel.show();
    if (platform.environment === "desktop") return;
    // The notice waits a second and then for dialogs that are already open, so that it does not
    // cover them.
    setTimeout(async () => {
      await webutil.waitForOpenDialogs();
      await webutil.alertDialog(webNotice);
    }, 1000);
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  private createButtons(parent: HTMLElement): void {
    const look = { parent, css: { width: "90%", margin: "4px 0" } };
    webutil.createbutton({
      ...look,
      name: "Import Images from Paravision Study",
      type: "success",
      callback: () =>
        webfileutil.askForFolder({ title: "Directory to import study from" }, (folder) =>
          this.importfiles(folder),
        ),
    });
    webutil.createbutton({
      ...look,
      name: "Load Existing Job",
      type: "info",
      callback: () =>
        webfileutil.askForFile({ ...jobFiles, title: "Select the file to load from" }, (file) =>
          this.importjob(file),
        ),
    });
    webutil.createbutton({
      ...look,
      name: "Save",
      type: "primary",
      callback: () => this.askForJobFile(),
    });
    webutil.createbutton({
      ...look,
      name: "Show Results",
      type: "default",
      tooltip: "Show Converted Images",
      callback: () => this.listPanel!.show(),
    });
    webutil.tooltip(parent);
    // The preference arrives later, so this button is added after the others are in place. It
    // needs the value `true` itself; another truthy value such as "true" is not enough.
    void userpreferences.safeGetItem("internal").then((isInternal) => {
      if (isInternal !== true) return;
      webutil.createbutton({
        ...look,
        name: "Compute Averages",
        type: "warning",
        callback: () => this.computeAverageImages1(),
      });
    });
  }

  // The list

  /**
   * Starts a new list for the images in a folder. Gives false if the user wants to keep the present
   * list.
   */
  private replaceList(folder: string): Promise<boolean> {
    // The second function holds all changes, so a refusal leaves the folder, the list and its tags
    // as they were.
    return replaceWork(
      () => [this.tagging],
      () => {
        this.folder = folder;
        this.joblist = [];
        // Has to follow the new array, since `startTagging` keeps the array that it is given. The
        // other way round, it would go on watching the old list.
        this.tagging = startTagging(this.joblist);
        // Drawing the empty list removes the old rows. Otherwise lit would reuse them for the new
        // images, and a select could keep showing a choice made for the old list.
        this.showList();
        this.listPanel!.show();
      },
    );
  }

  private addTableRow(name: string, image: string, details: string, givenTag = ""): void {
    // An empty tag counts as none, so a job entry without a tag gets a guess from its name.
    const tag = givenTag || guessLabel(name);
    // Both tags start equal, so a guessed or loaded tag is not unsaved work. If the user changes
    // the tag of the third image to `X`, the text of the work becomes `2:X;`, and choosing the
    // first tag again makes it empty.
    this.joblist.push({ name, image, details, tag, firstTag: tag });
    this.showList();
  }

  private showList(): void {
    // The position in the array starts at 0 and the number shown at 1.
    const rows = this.joblist.map((series, i) => this.drawSeries(series, i + 1));
    const empty = html`<tr>
      <td colspan="3">Nothing imported yet!</td>
    </tr>`;
    // The row for an empty table depends on the folder too. A new list that is still waiting for
    // its first image therefore shows no rows, and does not claim that nothing was imported.
    const list = html`
      <table>
        <thead>
          <tr>
            <th>#</th>
            <th>Image</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${rows.length > 0 || this.folder ? rows : empty}
        </tbody>
      </table>
    `;
    render(list, this.table);
  }

  private drawSeries(series: Series, number: number) {
    // Writes straight into the entry of `joblist`. No redraw is needed, because the select shows
    // the choice already.
    const setTag = ({ target }: Event) => {
      // The options are drawn in the order of `imagelabels`, so the index fits both: the third
      // option gives `imagelabels[2]`.
      series.tag = imagelabels[(target as HTMLSelectElement).selectedIndex];
    };
    // A tag that is not among the labels is displayed as the first label, but `series.tag` is left
    // alone. Saving the job without a choice by the user thus keeps the original tag.
    const shown = imagelabels.includes(series.tag) ? series.tag : imagelabels[0];
    const button = (text: string, action: () => unknown) =>
      html`<button type="button" class="btn btn-sm btn-secondary" @click=${action}>
        ${text}
      </button>`;
    // At the first drawing the select has no options when lit sets `selectedIndex`, so the
    // `selected` attribute makes the choice. After the user has changed the select, that attribute
    // has no more effect and the property is needed. The "Info" button is left out if `details` is
    // too short to be a file name.
    return html`
      <tr>
        <td>${number}</td>
        <td>${series.name}</td>
        <td>
          <select
            class="form-select form-select-sm"
            aria-label="What the image shows"
            .selectedIndex=${imagelabels.indexOf(shown)}
            @change=${setTag}
          >
            ${imagelabels.map(
              (label) => html`<option ?selected=${label === shown}>${label}</option>`,
            )}
          </select>
        </td>
      </tr>
      <tr>
        <td></td>
        <td colspan="2">
          ${button("Show1", () => this.openFile(series.image, 0))}
          ${button("Show2", () => this.openFile(series.image, 1))}
          ${
            series.details.length > 2
              ? button("Info", () => this.openFile(series.details, 0))
              : nothing
          }
        </td>
      </tr>
    `;
  }

  /** Shows an image in a viewer, and any other file as text. */
  private async openFile(file: string, viewerno: number): Promise<void> {
    // If the image can't be loaded, the user has been told why.
    if (file.endsWith(".gz")) return loadImage(this.viewers[viewerno], file).catch(() => {});
    // Files that don't end in `.gz` come here. `showText` does not catch a failed read, so it is
    // reported at this place.
    try {
      await showText(file);
    } catch (error) {
      webutil.createAlert(reasonText(error), true);
    }
  }

  // Studies

  /** Converts the study in a folder, or in the folder of a file. */
  async importfiles(path: string): Promise<void> {
    if (!webfileutil.candoComplexIO()) return;
    // If the check itself fails, the path is treated as a file and its folder is used.
    const isFolder = await genericio.isDirectory(path).catch(() => false);
    const folder = isFolder ? path : folderOf(path);
    try {
      // The search comes before the question for an output folder, so the user does not choose one
      // for a study without images.
      const { names } = await getMatchingFilenames(folder);
      if (names.length === 0) {
        const place = `${folder} or its subdirectories`;
        webutil.createAlert(`No matching files (2dseq) in ${place}`, true);
        return;
      }
    } catch (error) {
      webutil.createAlert(`Failed to look for files in ${folder}. ${reasonText(error)}`, true);
      return;
    }
    // The dialog for the study folder may still be closing, and the next one opens below.
    await wait(pause);
    webfileutil.askForFolder({ title: "Select Directory to store output files" }, (output) => {
      // The names of folders in buckets end in "/", and would get a second one before each file.
      void this.internalimportfiles2(folder, genericio.getNormalizedFilename(output));
    });
  }

  private async internalimportfiles2(study: string, output: string): Promise<void> {
    const orientation = await userpreferences.safeGetImageOrientationOnLoad();
    // A result here is a reason not to import. It is checked before `replaceList`, so an objection
    // does not cost the user the present list.
    const objection = await startLog(study, output, orientation);
    if (objection) return webutil.createAlert(reasonText(objection), true);
    if (!(await this.replaceList(output))) return;
    webutil.createAlert(`Importing files from ${study}-->${output}`);
    for (const message of ["show-console", "clear-console"] as const)
      platform.shell?.send(message, "");
    // Remembered after the replacement, so it is the array that this import fills. If the user
    // loads a job during the conversion, `joblist` is another array and later images are still
    // converted but not listed.
    const list = this.joblist;
    // Does nothing at first, so that the first progress message can end its predecessor like the
    // others.
    let endWork = () => {};
    try {
      const showProgress = async (text: string) => {
        // The previous announcement ends before the next begins, so messages replace each other
        // and don't pile up.
        endWork();
        endWork = webutil.announceWork(text);
        // The short wait lets the browser draw the message before the next stretch of work
        // occupies it.
        await wait(1);
      };
      const [success, message, failures, jobName] = await finishBeforeLeaving(() =>
        readMultiple(
          study,
          output,
          orientation,
          (name, image, details) => {
            // Another study may have replaced this list meanwhile.
            if (list === this.joblist) this.addTableRow(name, image, details);
          },
          showProgress,
        ),
      );
      endWork();
      // An unsuccessful result is thrown so that it takes the same path to the user as an
      // exception.
      if (!success) throw message;
      const saved = `Job saved in ${jobName}`;
      if (failures.length === 0) return webutil.createAlert(saved);
      // Series that failed don't undo the others: the job has been saved, and the message names
      // both the failures and the job file.
      const lines = failures.map((failure) => html`<li>${failure}</li>`);
      const text = html`Some series could not be converted:
        <ul>
          ${lines}
        </ul>
        ${saved}`;
      webutil.createAlert(text, true);
    } catch (error) {
      endWork();
      webutil.createAlert(reasonText(error), true);
    }
  }

  // Jobs

  async importjob(file: FileHandle): Promise<void> {
    if (!webfileutil.candoComplexIO()) return;
    const path = genericio.getFixedLoadFileName(file);
    const folder = folderOf(path);
    // With the job in `/data/out`, `a.nii.gz` becomes `/data/out/a.nii.gz`, while an absolute path
    // stays. Names shorter than two characters stay as well; joining an empty `details` would turn
    // it into the path of the folder and bring up an "Info" button.
    const locate = (name: string) =>
      name.length < 2 || isAbsolute(name) ? name : genericio.joinFilenames(folder, name);
    try {
      const { data } = await genericio.read(file);
      const document = JSON.parse(data) as JsonRecord | null;
      // A file that holds just `null` is valid JSON, so the document may be null. It gets an empty
      // kind here and is refused in the next step.
      const kind = document?.qivformat ?? "";
      if (!jobFormats.includes(kind as string)) throw new Error(`Bad File Tag ${String(kind)}`);
      // The entries are read before the list is replaced, so a malformed job leaves the present
      // list in place.
      const entries = readEntries(document!);
      if (!(await this.replaceList(folder))) return;
      for (const { name, filename, details, tag } of entries) {
        this.addTableRow(name, locate(filename), locate(details), tag);
      }
    } catch (error) {
      webutil.createAlert(`Failed to read job from ${path} (${reasonText(error)})`, true);
    }
  }

  private askForJobFile(): void {
    if (!webfileutil.candoComplexIO()) return;
    // The dialog starts at `job.json` in the folder of the list, or without a name if there is no
    // list. A cancelled dialog that gives no path saves nothing.
    webfileutil.askWhereToSave(
      {
        ...jobFiles,
        title: "Select the file to save to",
        // A job only finds images in its own folder.
        initialCallback: () => this.folder && genericio.joinFilenames(this.folder, "job.json"),
      },
      (path) => path && this.savejob(path),
    );
  }

  async savejob(path: string): Promise<void> {
    if (!webfileutil.candoComplexIO()) return;
    const job = this.joblist.map(({ name, image, details, tag }) => {
      // Just the base names are stored, and `importjob` joins them to the folder of the job.
      // `/data/out/a.nii.gz` is written as `a.nii.gz`, so the folder can be moved as a whole.
      const [filename, info] = [image, details].map((file) => genericio.getBaseName(file));
      return { name, filename, details: info, tag };
    });
    try {
      const write = () => genericio.write(path, formatJob(job, 2));
      // The tagging is handed over with the write, so that it counts as saved by this file and not
      // before.
      console.log(await saveWork([this.tagging], write));
      // The job is written in either case; this decides about the warning. An empty list passes,
      // since it has no image that could be elsewhere.
      if (this.joblist.every(({ image }) => folderOf(image) === folderOf(path))) return;
      webutil.createAlert(
        "A job only finds images in its own folder. Some of these images are in other folders.",
      );
    } catch (error) {
      webutil.createAlert(`Failed to save the job. ${reasonText(error)}`, true);
    }
  }

  // Averages

  private async computeAverageImages1(): Promise<void> {
    if (!webfileutil.candoComplexIO()) return;
    // An empty folder means that no list was started. A list without images does have a folder and
    // goes on.
    if (this.folder) await this.computeAverageImages(this.folder);
    else webutil.createAlert("No Job in Memory", true);
  }

  /** Saves the averages beside the images, and adds them to the list. */
  private async computeAverageImages(folder: string): Promise<void> {
    // Kept for comparison, because the user can start another list while the averages are
    // computed.
    const list = this.joblist;
    // Passes the full paths, unlike `savejob`, because the images are read now and not relative to
    // a job file.
    const job = list.map(({ name, image, details, tag }) => {
      return { name, filename: image, details, tag };
    });
    const prefix = genericio.joinFilenames(folder, "result");
    try {
      await webutil.withProgress("Averaging the anatomical images", async () => {
        const averages = await misacUtil.createAverageAnatomical(job, prefix);
        // Makes the complete set of file names for one ending. `findEnding` receives this function
        // so that it can judge the whole set, and the files of one run share the ending it gives.
        const nameFiles = (ending: string) =>
          averages.outnamelist.map((name) => addEnding(name, ending));
        await writeInTurn(async (findEnding) => {
          const files = nameFiles(await findEnding(nameFiles));
          // `objlist`, `outnamelist` and `names` run in parallel, so one index picks the object,
          // its file and its title.
          for (const [i, object] of averages.objlist.entries()) {
            await object.save(files[i]);
            // Results that are not images are saved too, but get no row. If the list has been
            // replaced meanwhile, the files are still written and just the rows are left out.
            const isImage = object instanceof QivWebImage;
            if (isImage && list === this.joblist) {
              // The row is added after its file is written, so the "Show" buttons find it. Without
              // details it has no "Info" button.
              this.addTableRow(averages.names[i], files[i], "", "Computed");
            }
          }
        });
      });
    } catch (error) {
      webutil.createAlert(`The images were not averaged. ${reasonText(error)}`, true);
    }
  }
}

async function showText(file: string): Promise<void> {
  // The read comes before the dialog, so a failure opens no empty dialog and goes to the caller.
  // The template inserts the content as text, so markup in the file is displayed and not
  // interpreted.
  const { data } = await genericio.read(file);
  webutil.showDialog({
    title: "Imported File Properties",
    message: html`<pre class="qivfiletext">${file}${"\n"}${data}</pre>`,
    buttons: [{ name: "Close" }],
    size: "modal-lg",
  });
}

webutil.defineElement("qivweb-paravisionimportelement", ParavisionImportElement, [
  "qivweb-viewerlayoutelement",
  "qivweb-orthogonalviewer",
]);
