import type { Controller, GUI } from "lil-gui";
import type { ViewerFields } from "./viewerfields.js";

/** Frames per second, until the user chooses another rate. */
const usualRate = 20;

interface MovieViewer {
  readonly internal: Pick<ViewerFields, "datgui">;
  getframe(): number;
  setframe(frame: number): void;
  playStopMovie(play?: boolean): void;
}

/** Shows the frames of a viewer one after another, at the rate that the user has chosen. */
export class FrameMovie {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private switch: Controller | null = null;

  constructor(private readonly viewer: MovieViewer) {}

  start(): void {
    this.viewer.internal.datgui.data.playing = true;
    this.step();
  }

  stop(): void {
    this.viewer.internal.datgui.data.playing = false;
    clearTimeout(this.timer);
    this.switch?.updateDisplay();
  }

  /** Shows the next frame and goes on, unless the movie was stopped. */
  step(): void {
    const { viewer } = this;
    const { data } = viewer.internal.datgui;
    this.switch?.updateDisplay();
    clearTimeout(this.timer);
    if (!data.playing) return;
    const delay = 1000 / (data.rate || usualRate);
    viewer.setframe(viewer.getframe() + 1);
    this.timer = setTimeout(() => this.step(), delay);
  }

  createControls(folder: GUI): void {
    const data = Object.assign(this.viewer.internal.datgui.data, {
      rate: usualRate,
      playing: false,
    });
    folder.add(data, "rate", 1, 40).name("Frames/s");
    this.switch = folder
      .add(data, "playing")
      .name("Play Movie")
      .onChange((isPlaying: boolean) => this.viewer.playStopMovie(isPlaying));
  }
}
