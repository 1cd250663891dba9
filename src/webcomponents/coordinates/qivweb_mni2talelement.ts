import { html, render } from "lit-html";
import { buildSettings } from "../../core/buildsettings.js";
import * as userpreferences from "../../core/qivweb_userpreferences.js";
import * as colormode from "../../coreweb/qivweb_css.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { OrthoViewer } from "./orthoviewer.js";
import "./coordinates.css";

/**
 * Runs the page that converts between MNI and Talairach coordinates. The element itself shows
 * nothing.
 */
export class Mni2TalElement extends HTMLElement {
  private viewer: OrthoViewer | null = null;
  private readonly listeners = new AbortController();

  /** @public */
  getviewer(): OrthoViewer | null {
    return this.viewer;
  }

  connectedCallback(): void {
    colormode.setAutoColorMode();
    this.viewer = new OrthoViewer(document.querySelector<HTMLFieldSetElement>("#viewer")!);
    this.viewer.initialize();
    this.addManualLink();
    this.keepPageStill();
    void this.applyColorMode();
  }

  disconnectedCallback(): void {
    this.listeners.abort();
  }

  private addManualLink(): void {
    const place = document.querySelector<HTMLElement>("#manual");
    if (!place || !buildSettings.manual) return;
    render(
      html`More information can be found in the
        <a href=${buildSettings.manual} target="_blank" rel="noopener"
          >Qivara Online User Manual</a
        >`,
      place,
    );
  }

  /**
   * Turns off dragging and context menus, so that a mouse that leaves a view drags nothing. Also
   * ignores dropped files, which would replace the page.
   */
  private keepPageStill(): void {
    const { signal } = this.listeners;
    for (const event of ["contextmenu", "dragstart", "dragover", "drop"])
      document.addEventListener(event, (happened) => happened.preventDefault(), { signal });
  }

  private async applyColorMode(): Promise<void> {
    userpreferences.initialize().catch(() => {});
    const dark = await userpreferences.safeGetItem("darkmode");
    if (dark !== colormode.isDark()) await colormode.toggleColorMode();
  }
}

webutil.defineElement("qivweb-mni2tal", Mni2TalElement);
