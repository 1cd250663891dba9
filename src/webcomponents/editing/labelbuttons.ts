import * as util from "../../core/qiv_util.js";
import * as webutil from "../../coreweb/qiv_webutil.js";

/** The labels that the panel shows at first, and those that the dialog offers. */
const panelLabels = Array.from({ length: 7 }, (_, label) => label);
const dialogLabels = Array.from({ length: 30 }, (_, i) => 5 + i);

/** Gives a button the colour of its label in the viewer, and letters in a contrasting colour. */
function paintButton(button: HTMLElement, label: number): void {
  const [red, green, blue] = util.objectmapcolormap[label];
  const contrast = [red, green, blue].map((part) => (part < 128 ? 255 : 0));
  button.style.backgroundColor = util.rgbToHex(red, green, blue);
  button.style.color = util.rgbToHex(contrast[0], contrast[1], contrast[2]);
  button.classList.toggle("qivlightletters", contrast.includes(255));
}

/**
 * The buttons that choose the label for painting. A label from the dialog takes the place of one of
 * two buttons on the panel, by turns.
 */
export class LabelButtons {
  private readonly buttons: HTMLButtonElement[];
  /** The labels that the buttons on the panel have now. */
  private labels = [...panelLabels];
  /** The index of the selected button, or of the last one that was selected. */
  private lastselectedbutton = 1;
  /** The indices of the buttons that will get the next two labels from the dialog. */
  private lasttwocolorbuttons: [number, number] = [6, 5];
  private readonly selectcolormodal = webutil.createmodal("Select Object/Color", "modal-sm");

  constructor(
    parent: HTMLElement,
    private readonly choose: (label: number) => void,
  ) {
    const row = webutil.creatediv({ parent, classname: "qivlabelbuttons" });
    row.setAttribute("role", "group");
    row.setAttribute("aria-label", "Label to paint");
    this.buttons = panelLabels.map((_, place) =>
      webutil.createbutton({
        name: "",
        type: "qivlabelbutton",
        parent: row,
        callback: () => this.press(place),
      }),
    );
    webutil.createbutton({
      name: "..",
      type: "default",
      tooltip: "Click here to select more colors",
      parent: row,
      callback: () => this.selectcolormodal.show(),
    });
    this.fillDialog(this.selectcolormodal.body);
    this.reset(false);
  }

  private fillDialog(parent: HTMLElement): void {
    const grid = webutil.creatediv({ parent, classname: "qivlabelgrid" });
    for (const label of dialogLabels) {
      const button = webutil.createbutton({
        name: `[ ${label}${label < 10 ? " " : ""}]`,
        type: "qivlabelbutton",
        tooltip: String(label),
        parent: grid,
        callback: () => this.pick(label),
      });
      paintButton(button, label);
    }
    webutil.tooltip(grid);
  }

  /** Shows labels 0 to 6 again. Label 1 is selected, but only when painting is enabled. */
  reset(isEnabled: boolean): void {
    this.unselectbutton();
    this.labels = [...panelLabels];
    this.buttons.forEach((_, place) => this.showLabel(place));
    this.lastselectedbutton = 1;
    this.lasttwocolorbuttons = [6, 5];
    if (isEnabled) this.selectbutton();
  }

  private showLabel(place: number): void {
    const button = this.buttons[place];
    button.textContent = String(this.labels[place]);
    paintButton(button, this.labels[place]);
  }

  private press(place: number): void {
    this.unselectbutton();
    this.lastselectedbutton = place;
    this.selectbutton();
  }

  /** Puts a label from the dialog on the panel. */
  private pick(label: number): void {
    const [place, next] = this.lasttwocolorbuttons;
    this.labels[place] = label;
    this.showLabel(place);
    this.press(place);
    this.lasttwocolorbuttons = [next, place];
  }

  /** Selects the last button again, and paints with its label. */
  selectbutton(): void {
    const button = this.buttons[this.lastselectedbutton];
    button.ariaPressed = "true";
    button.blur();
    this.choose(this.labels[this.lastselectedbutton]);
  }

  unselectbutton(): void {
    this.buttons[this.lastselectedbutton].ariaPressed = "false";
  }
}
