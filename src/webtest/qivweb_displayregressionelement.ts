import { html, nothing, type TemplateResult } from "lit-html";
import * as genericio from "../core/qiv_genericio.js";
import * as userpreferences from "../core/qivweb_userpreferences.js";
import { reasonText } from "../core/reasontext.js";
import * as webfileutil from "../coreweb/qiv_webfileutil.js";
import * as webutil from "../coreweb/qiv_webutil.js";
import { QivWebImage } from "../dataobjects/qivweb_image.js";
import { qivdate } from "../wasm/qivdate.js";
import type { ViewerApplicationElement } from "../webcomponents/application/qivweb_mainviewerapplication.js";
import { requirePartner } from "../webcomponents/page/partners.js";
import { SnapshotElement } from "../webcomponents/snapshot/qivweb_snapshotelement.js";
import { fillRange, find, runAlone, showDataChoice } from "./checkform.js";
import { comparePictures, type PictureComparison } from "./displaycomparison.js";
import { getbase } from "./qiv_gettestdata.js";
import type { Outcomes } from "./regressionreport.js";
import { withTimeLimit } from "./timelimit.js";
import "./webtest.css";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-displayregressionelement": DisplayRegressionElement;
  }
}

/** A check of what a viewer shows. Its files lie in the folder with the data for displays. */
interface DisplayCase {
  /** State of the application with its images. */
  base: string;
  /** State without images, which is loaded after the first one; may be empty. */
  state: string;
  /** The stored picture, a PNG file. */
  comparison: string;
  /** The tab that the case shows. */
  viewer?: number;
  /** False when the pictures must differ, which proves that the comparison can fail. */
  result: boolean;
}

/**
 * Distance of alerts from the top of the page in pixels: they appear below the viewers, and don't
 * cover them.
 */
const alertTops = { overlay: 920, connviewer: 870 };

/** Events by which a user could change what the viewers show. */
const blockedEvents = ["contextmenu", "dragstart", "dragover", "drop"];

/** How long a picture may take, in milliseconds. */
const longestPicture = 30_000;

/** A small image that replaces what the last case showed. */
function createPlaceholder(): QivWebImage {
  const image = new QivWebImage();
  image.createImage({ type: "float", dimensions: [2, 2, 2], numframes: 2 });
  image.voxels[4] = 2;
  return image;
}

/** Adds the time to a web address, so that the server answers and not a cache. */
const uncached = (address: string) =>
  address.startsWith("http") ? `${address}?time=${Date.now()}` : address;

function showPicture(name: "gold" | "result", number: number, address: string): Promise<void> {
  const picture = find<HTMLImageElement>(`#${name}picture`);
  const caption = name === "gold" ? "Gold" : "Result";
  find<HTMLElement>(`#${name}caption`).textContent = `${caption} ${number}`;
  picture.src = address;
  return picture.decode();
}

/**
 * Checks what the viewers of an application draw: loads states into it, takes pictures as the
 * snapshot tool does, and compares them with stored ones.
 * @attr qiv-testlist the cases to check, "overlay" or "connviewer"
 * @attr qiv-application selector of the application
 */
export class DisplayRegressionElement extends HTMLElement {
  private cases: DisplayCase[] = [];
  /**
   * True for cases of the connectivity viewer, which has one viewer and starts with images of its
   * own.
   */
  private connectivity = false;
  private application!: ViewerApplicationElement;
  private connection = new AbortController();

  connectedCallback(): void {
    // Set this before the application shows its welcome message.
    webutil.setAlertTop(alertTops[this.getList()]);
    showDataChoice();
    this.connection = new AbortController();
    const options = { capture: true, signal: this.connection.signal };
    for (const event of blockedEvents) window.addEventListener(event, this.block, options);
    webutil.runAfterAllLoaded(() => this.start());
  }

  disconnectedCallback(): void {
    this.connection.abort();
  }

  /** Nothing but the cases may change what the viewers show. */
  private readonly block = (event: Event): void => {
    event.preventDefault();
    event.stopPropagation();
  };

  private getList(): "overlay" | "connviewer" {
    return this.getAttribute("qiv-testlist") === "connviewer" ? "connviewer" : "overlay";
  }

  private async start(): Promise<void> {
    const list = this.getList();
    this.connectivity = list === "connviewer";
    this.application = requirePartner(this, "qiv-application");
    // Load the lists here, since no other page needs them.
    this.cases = (await import("../../test/webtestdata/displaytests.json"))[list];
    fillRange([0, this.cases.length - 1], this.cases.length);
    find("#runmultiple").addEventListener("click", () => runAlone(() => this.runTests(true)));
    find<HTMLFormElement>("#checkform").addEventListener("submit", (event) => {
      event.preventDefault();
      void runAlone(() => this.runTests(false));
    });
  }

  private log(text: string | TemplateResult): void {
    const results = find<HTMLElement>("#results");
    results.append(webutil.contentNode(html`<div>${text}</div>`));
    results.scrollTop = results.scrollHeight;
  }

  /** Checks the cases from the first to the last, or else only the first. */
  async runTests(multiple: boolean): Promise<void> {
    find<HTMLElement>("#results").replaceChildren();
    const [first, end] = ["#first", "#last"].map((name) => parseInt(find(name).value, 10) || 0);
    const last = multiple ? end : first;
    const outcomes: Outcomes = { passed: [], intentionallyfailed: [], failed: [] };
    let number = first;
    try {
      const folder = getbase(find("#publicdata").checked, true);
      console.log("++++ Test Data Directory=", folder);
      webfileutil.setMode("local", false);
      await Promise.allSettled(this.application.applicationInitializedPromiseList);
      for (; number <= last; number++) {
        outcomes[await this.runCase(number, folder)].push(number);
        this.summarize(first, last, number, outcomes);
      }
      webutil.createAlert("Tests Completed");
      if (!multiple) find("#first").value = String((first + 1) % this.cases.length);
    } catch (error) {
      const reason = `Test ${number} could not be completed: ${reasonText(error)}`;
      this.log(html`<strong class="qivfailed">${reason}</strong>`);
      find<HTMLElement>("#summary").textContent = reason;
    }
  }

  private async runCase(number: number, folder: string): Promise<keyof Outcomes> {
    const { base, state, comparison, result } = this.cases[number];
    this.log(
      html`<hr />
        Starting Test ${number}`,
    );
    const { testresult, value } = await this.runTest(
      number,
      `${folder}/${base}`,
      state && `${folder}/${state}`,
      uncached(`${folder}/${comparison}`),
    );
    const line = html`
      Test:${number} cc=${Number(value).toFixed(3)}
      ${testresult ? "P A S S E D " : html`<strong>F A I L E D </strong>`}
      ${result ? nothing : " (intentiona fail!)"}
    `;
    find<HTMLElement>("#comparison").replaceChildren(webutil.contentNode(line));
    this.log(line);
    if (testresult !== result) return "failed";
    return testresult ? "passed" : "intentionallyfailed";
  }

  /** Loads the states, and takes a picture of the viewer that is then visible. */
  async takePicture(
    base: string,
    state: string,
  ): Promise<{ picture: HTMLCanvasElement; snapshots: SnapshotElement }> {
    const { application, connectivity } = this;
    // Images are shown as they are stored.
    userpreferences.setImageOrientationOnLoad("None");
    if (!connectivity) application.getViewer(0).setimage(createPlaceholder());
    this.log(`Reading app state from ${base}`);
    await application.loadApplicationState(base);
    if (state) await application.loadApplicationState(state);

    const control = document.querySelector("qivweb-connectivitycontrolelement");
    await control?.whenComplete();
    const viewer = application.getViewer(connectivity ? 0 : application.getVisibleTab() - 1);
    const snapshots = viewer.getSnapShotController();
    if (!(snapshots instanceof SnapshotElement)) throw new Error("The viewer takes no pictures.");
    const picture = await withTimeLimit(
      snapshots.getTestImage(),
      longestPicture,
      "The viewer drew no picture",
    );
    return { picture, snapshots };
  }

  /** Compares what the viewer draws with a stored picture. */
  async runTest(
    number: number,
    base: string,
    state: string,
    reference: string,
  ): Promise<PictureComparison> {
    const { picture, snapshots } = await this.takePicture(base, state);
    await showPicture("result", number, picture.toDataURL("image/png"));

    const compare = async () => {
      const { data } = await genericio.read(reference, true);
      const shown = URL.createObjectURL(new Blob([data], { type: "image/png" }));
      await showPicture("gold", number, shown).finally(() => URL.revokeObjectURL(shown));
      return comparePictures(snapshots, picture, reference);
    };
    const comparison = await withTimeLimit(
      compare(),
      longestPicture,
      `The picture ${reference} did not arrive`,
    );
    this.log(`Read result from: ${reference}`);
    this.log(html`<strong>Result</strong>: ${JSON.stringify(comparison)}`);
    return comparison;
  }

  private summarize(
    first: number,
    last: number,
    number: number,
    { passed, failed, intentionallyfailed }: Outcomes,
  ): void {
    const count = last - first + 1;
    const list = (numbers: number[]) => (numbers.length > 0 ? `[${numbers.join(",")}]` : "(none)");
    const good = passed.length + intentionallyfailed.length;
    const summary = html`
      Tests for version=${qivdate.date}: completed=${number - first + 1}/${count},
      passed=${good}/${count}, failed=${failed.length}/${count}.&nbsp;&nbsp;&nbsp;
      <em>D e t a i l s :</em> Passed=${list(passed)}, Failed=${list(failed)}, Intentionally
      Failed=${list(intentionallyfailed)}
    `;
    find<HTMLElement>("#summary").replaceChildren(webutil.contentNode(summary));
  }
}

webutil.defineElement("qivweb-displayregressionelement", DisplayRegressionElement, [
  "qivweb-dualviewerapplication",
  "qivweb-connectivityapplication",
]);
