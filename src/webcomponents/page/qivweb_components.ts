import { html, render } from "lit-html";
import { platform } from "#platform";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { qivdate } from "../../wasm/qivdate.js";

declare global {
  interface HTMLElementTagNameMap {
    "qivweb-topmenubar": TopMenuBarElement;
    "qivweb-botmenubar": BottomMenuBarElement;
  }
}

/**
 * The folder with the pictures. On the desktop `getWebPageImagePath` gives a path on the disk, from which
 * pages can't show pictures.
 */
const images = platform.environment === "desktop" ? "./images" : webutil.getWebPageImagePath();
const defaultLogo = `${images}/qivara.png`;
const launcher = "./index.html";

/** Parses markup from an attribute. The page's author wrote it, so it is as safe as the page. */
function authorMarkup(text: string): Node[] {
  const { body } = new DOMParser().parseFromString(text, "text/html");
  for (const link of body.querySelectorAll("a[target]")) link.setAttribute("rel", "noopener");
  return [...body.childNodes];
}

/**
 * The bar at the top of a page, with the logo and the menus.
 * @attr logo address of the logo's picture
 * @attr logoheight height of the logo, "50px" by default
 * @attr logolink page that a click on the logo opens, the launcher by default
 * @attr qiv-content markup of menus that are there from the start
 */
export class TopMenuBarElement extends HTMLElement {
  private menubar: HTMLElement | null = null;

  /** The list to which `createTopMenuBarMenu` adds menus. Null until the bar is part of a page. */
  getMenuBar(): HTMLElement | null {
    return this.menubar;
  }

  connectedCallback(): void {
    const content = this.getAttribute("qiv-content");
    render(
      html`
        <nav class="navbar navbar-expand-md fixed-top" aria-label="Menus">
          <div class="container-fluid" id="qivmenucontainer">
            <div id="qivmenuheader">
              <a
                class="navbar-brand"
                href=${this.getAttribute("logolink") ?? launcher}
                target="_blank"
                rel="noopener"
              >
                <img
                  id="qivlogo"
                  src=${this.getAttribute("logo") ?? defaultLogo}
                  .style=${`height: ${this.getAttribute("logoheight") ?? "50px"}`}
                  alt="Qivara Web"
                />
              </a>
              <button
                class="navbar-toggler"
                type="button"
                data-bs-toggle="collapse"
                data-bs-target="#qivmenu"
                aria-controls="qivmenu"
                aria-expanded="false"
                aria-label="Toggle navigation"
              >
                ${webutil.icon("list")}
              </button>
            </div>
            <div class="collapse navbar-collapse" id="qivmenu">
              <ul class="navbar-nav" id="qivmenuparent">
                ${content === null ? null : authorMarkup(content)}
              </ul>
            </div>
          </div>
        </nav>
      `,
      this,
    );
    this.menubar = this.querySelector("#qivmenuparent");
    webutil.disableDrag(this.menubar!);
    this.menubar!.addEventListener("click", (event) => this.closeAfterChoice(event));
  }

  /** In a narrow window open menus cover the page, so they are closed after a choice. */
  private closeAfterChoice(event: MouseEvent): void {
    const chosen = event.target instanceof Element && event.target.closest(".dropdown-item");
    const toggle = this.querySelector<HTMLElement>('.navbar-toggler[aria-expanded="true"]');
    if (chosen) toggle?.click();
  }
}

/**
 * The thin bar at the foot of a page, which shows the release.
 * @attr content markup to show instead of the release
 */
export class BottomMenuBarElement extends HTMLElement {
  connectedCallback(): void {
    const content = this.getAttribute("content") ?? "";
    const { version, date } = qivdate;
    const release = html`
      <span class="qivrelease">
        This application is part of
        <a href=${launcher} target="_blank" rel="noopener">Velmor Qivara</a>
        (${version}, ${date})
      </span>
    `;
    render(
      html`
        <nav class="navbar fixed-bottom qivbottombar" aria-label="Release">
          ${content.length < 3 ? release : authorMarkup(content)}
        </nav>
      `,
      this,
    );
    webutil.disableDrag(this);
  }
}

webutil.defineElement("qivweb-topmenubar", TopMenuBarElement);
webutil.defineElement("qivweb-botmenubar", BottomMenuBarElement);
