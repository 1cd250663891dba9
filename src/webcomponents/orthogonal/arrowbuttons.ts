import * as webutil from "../../coreweb/qiv_webutil.js";
import { anatomy } from "../viewer/anatomy.js";

export interface ArrowActions {
  /** Moves the cursor by a slice along an image axis, or by a frame along axis 3. */
  step(axis: number, by: -1 | 1): void;
  playStopMovie(play: boolean): void;
  /** Changes the rate of the movie by this many frames per second. */
  changeRate(by: number): void;
}

interface Arrow {
  glyph: string;
  label: string;
  action(actions: ArrowActions): void;
}

const arrows: Arrow[] = [
  ...[0, 1, 2].flatMap((axis): Arrow[] => [
    { glyph: "chevron-left", label: "Previous slice", action: ({ step }) => step(axis, -1) },
    { glyph: "chevron-right", label: "Next slice", action: ({ step }) => step(axis, 1) },
  ]),
  { glyph: "chevron-left", label: "Previous frame", action: ({ step }) => step(3, -1) },
  { glyph: "pause-fill", label: "Pause", action: ({ playStopMovie }) => playStopMovie(false) },
  {
    glyph: "play-fill",
    label: "Play the frames",
    action: ({ playStopMovie }) => playStopMovie(true),
  },
  { glyph: "chevron-right", label: "Next frame", action: ({ step }) => step(3, 1) },
  { glyph: "rewind-fill", label: "Play slower", action: ({ changeRate }) => changeRate(-5) },
  { glyph: "fast-forward-fill", label: "Play faster", action: ({ changeRate }) => changeRate(5) },
];

/** Index of the first button for frames. Before it come two buttons for each of the slices. */
export const firstMovieButton = 6;

/** How long a pressed button stays marked, in milliseconds. */
const flash = 100;

/** The small buttons over a viewer that step through slices and frames. */
export class ArrowButtons {
  private readonly buttons: HTMLButtonElement[];

  constructor(base: HTMLElement, actions: ArrowActions) {
    this.buttons = arrows.map(({ glyph, label, action }) => {
      const button = webutil.createbutton({
        name: webutil.icon(glyph),
        type: "qivarrow",
        tooltip: label,
        parent: base,
        callback: () => {
          button.classList.add("qivpressed");
          setTimeout(() => button.classList.remove("qivpressed"), flash);
          action(actions);
        },
      });
      button.hidden = true;
      webutil.tooltip(button);
      return button;
    });
  }

  /**
   * Names the buttons for screen readers, so that those with the same icon can be told apart. `invaxis`
   * has the patient's axis for each voxel axis. `owner` is the viewer's name if there are two viewers.
   */
  nameFor(invaxis: readonly number[], owner: string): void {
    this.buttons.forEach((button, i) => {
      const { label } = arrows[i];
      const plane = anatomy[invaxis[i >> 1]]?.name.toLowerCase();
      const name = i < firstMovieButton ? label.replace("slice", `${plane} slice`) : label;
      button.ariaLabel = owner ? `${name} of ${owner}` : name;
    });
  }

  /** Sets the size of the icons in pixels. */
  setSize(size: number): void {
    for (const { style } of this.buttons) style.fontSize = `${size}px`;
  }

  /** Shows a button at a place, in pixels from the top left corner of the layout. */
  show(index: number, left: number, top: number): void {
    const button = this.buttons[index];
    button.style.left = `${left}px`;
    button.style.top = `${top}px`;
    button.hidden = false;
  }

  hide(from = 0, to = arrows.length): void {
    for (const button of this.buttons.slice(from, to)) button.hidden = true;
  }
}
