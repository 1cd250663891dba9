/*
 * Ties a lil-gui form to one shared parameters object: moving a control writes straight into that
 * object, while the buttons and the node control also call the given actions. The form is made
 * once, by build(). The two limit setters may run before or after it, because they keep their
 * number in a field for build() and also pass it to the control if that exists. Changes go only
 * from control to object by themselves, so code that writes to the parameters must call show()
 * afterwards.
 */
import type { Controller, GUI } from "lil-gui";
import * as webutil from "../../coreweb/qiv_webutil.js";
import { gui_Lines, gui_Modes, type ConnectivityParameters } from "./connectivityparameters.js";
import { gui_Lobes_Values, gui_Networks_Values } from "./vocabulary.js";

export interface ConnectivityActions {
  /** Called with the number of the chosen node, counted from 1. */
  selectNode(number: number): void;
  toggleLegend(): void;
  toggleMode(): void;
  createLines(): void;
  removeLines(): void;
}

/** The form in which the user chooses which connections to show, and how. */
export class ConnectivityForm {
  /**
   * Stays null until build() has run, and so also tells whether the form exists.
   */
  private gui: GUI | null = null;
  private node: Controller | null = null;
  private threshold: Controller | null = null;
  /**
   * This and the next field hold the upper limits that build() gives to the controls, so a limit
   * set early isn't lost.
   */
  private nodeCount = 400;
  private largestDegree = 100;

  constructor(
    private readonly parent: HTMLElement,
    private readonly parameters: ConnectivityParameters,
    private readonly actions: ConnectivityActions,
  ) {}

  /** Adds the controls. They replace the text that was shown before there was an image. */
  build(): void {
    // A second call would empty the parent and make a second set of controls, so only the first
    // one does anything.
    if (this.gui) return;
    this.parent.replaceChildren();
    const { parameters, actions } = this;
    const container = webutil.creatediv({ parent: this.parent });
    this.gui = webutil.createForm(container);
    webutil.removedatclose(this.gui);

    const core = this.gui.addFolder("Core");
    core.add(parameters, "mode", gui_Modes).name("Mode");
    // The step of 1 keeps this a whole number. lil-gui has already stored the new value in the
    // parameters when it calls the handler.
    this.node = core
      .add(parameters, "node", 1, this.nodeCount, 1)
      .name("Node")
      .onChange((number: number) => actions.selectNode(number));
    core.add(parameters, "lobe", gui_Lobes_Values).name("Lobe");
    core.add(parameters, "network", gui_Networks_Values).name("Network");
    this.threshold = core
      .add(parameters, "degreethreshold", 1, this.largestDegree)
      .name("Degree Thrshld");
    core.add(parameters, "linestodraw", gui_Lines).name("Lines to Draw");

    const display = this.gui.addFolder("Display").close();
    display.add(parameters, "length", 10, 100).name("Length");
    display.add(parameters, "thickness", 1, 4).name("Thickness");
    display.add(parameters, "radius", 0.2, 4).name("Radius (3D)");
    display.addColor(parameters, "poscolor").name("Pos-Color");
    display.addColor(parameters, "negcolor").name("Neg-Color");
    this.addButtons();
  }

  private addButtons(): void {
    const { actions } = this;
    const add = (
      bar: HTMLElement,
      name: string,
      type: webutil.WidgetStyle,
      tooltip: string,
      position: "top" | "bottom",
      callback: () => void,
    ) => webutil.createbutton({ name, type, tooltip, position, parent: bar, callback });
    const first = webutil.createbuttonbar({ parent: this.parent });
    const legends = "Show/Hide auxiliary information";
    add(first, "Toggle Legends", "default", legends, "top", () => actions.toggleLegend());
    const modes = "Click this to switch display mode from circle+3D to circle to 3D";
    add(first, "Toggle 3D Mode", "default", modes, "top", () => actions.toggleMode());
    const second = webutil.createbuttonbar({ parent: this.parent });
    const create = "Click this to create lines";
    add(second, "Create Lines", "primary", create, "bottom", () => actions.createLines());
    const clear = "Click this to clear the lines";
    add(second, "Clear Lines", "info", clear, "bottom", () => actions.removeLines());
    webutil.tooltip(this.parent);
  }

  setNodeCount(count: number): void {
    this.nodeCount = count;
    // Moves only the limit of the control; the value in the parameters is left to the caller.
    this.node?.max(count);
  }

  setLargestDegree(degree: number): void {
    this.largestDegree = degree;
    // The inner maximum keeps the range from being empty: a degree of 0 gives 0.1 to 0.2, and a
    // degree of 35 gives 0.1 to 35.
    this.threshold?.min(0.1).max(Math.max(degree, 0.2));
  }

  /** Updates the controls. Call this when the program has changed parameters. */
  show(): void {
    // The controls sit in folders, so the search must be recursive. Before build() the list is
    // empty and nothing happens.
    const controllers: Controller[] = this.gui?.controllersRecursive() ?? [];
    for (const controller of controllers) controller.updateDisplay();
  }
}
