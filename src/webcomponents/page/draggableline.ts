import * as webutil from "../../coreweb/qiv_webutil.js";

/** A step of a drag: 0 when the pointer is pressed, 1 when it moves, 2 when it is released. */
export type DragMode = 0 | 1 | 2;

/** Adds and removes the listeners that follow the pointer during a drag. */
export interface DragListeners {
  add(): void;
  remove(): void;
}

interface LineOptions {
  /** A further style class for the line and its strip. */
  classname?: string;
  /** Says what dragging the line does, as a tooltip and for screen readers. */
  label: string;
  /** The allowed place nearest to `x`. Both are in pixels from the left edge of the parent. */
  limit(x: number): number;
  /** Called with the new place when the user has moved the line. */
  drop(x: number): void;
  /** Called when a drag starts. */
  pressed?(): void;
  /** How far an arrow key moves the line, in pixels; 20 by default. */
  keyStep?(): number;
}

/** Milliseconds for the browser to paint the released line before the page is laid out again. */
const settlingTime = 10;

/** A vertical line that users drag sideways. A wider strip over it makes it easy to grab. */
export class DraggableLine {
  private readonly line: HTMLElement;
  private readonly strip: HTMLElement;
  private left = 0;
  /** Where the drag started, in pixels from the left edge of the page; null without a drag. */
  private origx: number | null = null;

  constructor(
    private readonly parent: HTMLElement,
    private readonly options: LineOptions,
  ) {
    const { classname = "", label } = options;
    this.line = webutil.creatediv({ classname: `qivline ${classname}` });
    this.strip = webutil.creatediv({ classname: `qivlinestrip ${classname}` });
    Object.assign(this.strip, { role: "separator", tabIndex: 0, title: label });
    this.strip.setAttribute("aria-orientation", "vertical");
    this.strip.setAttribute("aria-label", label);
    this.strip.addEventListener("keydown", (event) => this.keydown(event));

    const move = (event: PointerEvent) => this.handle(event, 1, listeners);
    const release = (event: PointerEvent) => this.handle(event, 2, listeners);
    const events = [
      ["pointermove", move],
      ["pointerup", release],
      ["pointerleave", release],
    ] as const;
    const listeners: DragListeners = {
      add: () => events.forEach(([name, listener]) => parent.addEventListener(name, listener)),
      remove: () =>
        events.forEach(([name, listener]) => parent.removeEventListener(name, listener)),
    };
    this.strip.addEventListener("pointerdown", (event) => this.handle(event, 0, listeners));
  }

  isShown(): boolean {
    return this.strip.isConnected;
  }

  /** Places the line, in pixels from the top left corner of the parent, and ends any drag. */
  show(left: number, top: number, height: number): void {
    this.left = left;
    this.origx = null;
    for (const { style } of [this.line, this.strip]) {
      style.top = `${top}px`;
      style.height = `${height}px`;
    }
    this.place(left - 1, 3, left - 5);
    this.strip.setAttribute("aria-valuenow", String(Math.round(left)));
    if (!this.isShown()) this.parent.append(this.strip, this.line);
  }

  hide(): void {
    this.line.remove();
    this.strip.remove();
  }

  private place(line: number, width: number, strip: number): void {
    this.line.style.left = `${line}px`;
    this.line.style.width = `${width}px`;
    this.strip.style.left = `${strip}px`;
  }

  /** Handles one step of a drag. Returns false if the event doesn't concern this line. */
  handle(event: MouseEvent, mode: DragMode, listeners: DragListeners): boolean {
    if (!this.isShown() || (mode !== 0 && this.origx === null)) return false;
    const { limit, drop, pressed } = this.options;
    const x = Math.round(event.pageX);
    if (mode === 0) {
      this.origx = x;
      this.place(this.left - 3, 9, this.left - 4);
      listeners.add();
      pressed?.();
      return true;
    }
    const place = limit(this.left + x - this.origx!);
    if (mode === 1) {
      this.place(place - 3, 9, place - 5);
      return true;
    }
    this.origx = null;
    this.left = place;
    this.place(place, 1, place - 5);
    listeners.remove();
    setTimeout(() => drop(place), settlingTime);
    return true;
  }

  private keydown(event: KeyboardEvent): void {
    const { limit, drop, keyStep } = this.options;
    const directions: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };
    if (!(event.key in directions)) return;
    event.preventDefault();
    drop(limit(this.left + directions[event.key] * (keyStep?.() ?? 20)));
  }
}
