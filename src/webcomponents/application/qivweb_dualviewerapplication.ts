import type { ImageStorage } from "../../coreweb/stateimages.js";
import * as webutil from "../../coreweb/qiv_webutil.js";
import type { ApplicationState } from "./applicationdocument.js";
import { applicationPartners, ViewerApplicationElement } from "./qivweb_mainviewerapplication.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-dualviewerapplication": DualViewerApplicationElement;
  }
}

/**
 * An application that shows one image in two viewers, each in a tab of its own.
 * @attr qiv-tabset selector of the list with the links of the tabs
 * @attr qiv-tab1 selector of the first tab's pane, the same as in its link
 * @attr qiv-tab2 selector of the second tab's pane, the same as in its link
 */
export class DualViewerApplicationElement extends ViewerApplicationElement {
  override syncmode = true;

  override getElementState(storeImages: ImageStorage = false): ApplicationState {
    return { ...super.getElementState(storeImages), activeViewer: this.getVisibleTab() };
  }

  override setElementState(state: Partial<ApplicationState> | null = null, name = ""): boolean {
    if (state) this.setVisibleTab(state.activeViewer || 1);
    return super.setElementState(state, name);
  }

  override connectedCallback(): void {
    super.connectedCallback();
    const { signal } = this.connection;
    const [first, second] = this.VIEWERS;
    first.addImageChangedObserver(second, signal);
    first.addColormapObserver(second, signal);
    second.addColormapObserver(first, signal);
    first.addFrameChangedObserver(second, signal);
    second.addFrameChangedObserver(first, signal);
    this.connectTabs();
  }

  private connectTabs(): void {
    const tabset = this.getAttribute("qiv-tabset");
    if (!tabset) return;
    const nameOf = (pane: string) => `${tabset} a[href='${this.getAttribute(pane)}']`;
    this.tab1name = nameOf("qiv-tab1");
    this.tab2name = nameOf("qiv-tab2");
    [this.tab1name, this.tab2name].forEach((name, i) => {
      const link = document.querySelector<HTMLElement>(name)!;
      webutil.onTabShown(link, () => this.VIEWERS[i].handleresize());
    });
    this.setVisibleTab(1);
  }
}

webutil.defineElement(
  "qivweb-dualviewerapplication",
  DualViewerApplicationElement,
  applicationPartners,
);
