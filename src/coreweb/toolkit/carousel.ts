/*
 * Builds a Bootstrap carousel from a list of slides and ties its pausing to focus and dialogs. The
 * template provides the markup that Bootstrap expects, and the Carousel object made from it
 * afterwards does the timing.
 */
import { Carousel } from "bootstrap";
import { html } from "lit-html";
import { elementOf, type Content } from "./content.js";
import { getuniqueid } from "./templates.js";

export interface Slide {
  picture: string;
  /** What the picture shows, for those who don't see it. */
  name: string;
  /**
   * A string is shown literally; markup needs a template.
   */
  caption: Content;
  /**
   * Runs when the picture is clicked.
   */
  open: () => unknown;
}

/**
 * Shows pictures in turn. They stop while the pointer or the keyboard is on them, or a dialog is
 * open.
 */
export function createCarousel(parent: HTMLElement, slides: Slide[], interval: number): void {
  // The arrows and indicators find their carousel by this id, so it must be unique on the page.
  const id = getuniqueid();
  const arrow = (direction: "prev" | "next", label: string) => html`
    <button
      class="carousel-control-${direction}"
      type="button"
      data-bs-target="#${id}"
      data-bs-slide=${direction}
      aria-label=${label}
    >
      <span class="carousel-control-${direction}-icon" aria-hidden="true"></span>
    </button>
  `;
  // Bootstrap shows only the item marked active and counts on from there, so the first slide and
  // its indicator start with that class.
  const element = elementOf(html`
    <div class="carousel slide" id=${id} aria-roledescription="carousel" aria-label="Applications">
      <div class="carousel-indicators">
        ${slides.map(
          ({ name }, i) => html`
            <button
              class=${i === 0 ? "active" : ""}
              type="button"
              data-bs-target="#${id}"
              data-bs-slide-to=${i}
              aria-label=${name}
            ></button>
          `,
        )}
      </div>
      <div class="carousel-inner">
        ${slides.map(
          ({ picture, name, caption, open }, i) => html`
            <div class="carousel-item ${i === 0 ? "active" : ""}">
              <button type="button" class="qivslide" @click=${open}>
                <img src=${picture} alt=${name} />
              </button>
              <div class="carousel-caption">${caption}</div>
            </div>
          `,
        )}
      </div>
      ${arrow("prev", "Previous application")} ${arrow("next", "Next application")}
    </div>
  `);
  parent.append(element);
  const carousel = new Carousel(element, { interval, wrap: true, ride: "carousel" });
  // Unlike focus and blur, these events bubble, so one pair of listeners covers all buttons
  // inside. When focus moves from one button to another, focusout comes first and focusin then
  // pauses again.
  element.addEventListener("focusin", () => carousel.pause());
  element.addEventListener("focusout", () => carousel.cycle());
  // Bootstrap's modal events bubble up to the document, so dialogs anywhere on the page are
  // noticed.
  document.addEventListener("show.bs.modal", () => carousel.pause());
  document.addEventListener("hidden.bs.modal", () => carousel.cycle());
}
