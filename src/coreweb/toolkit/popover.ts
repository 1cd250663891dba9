import { Popover } from "bootstrap";

/** Shows content beside an element, until the user presses Escape or clicks elsewhere. */
export function openPopover(anchor: HTMLElement, title: string, content: HTMLElement): void {
  const popover = new Popover(anchor, {
    container: "body",
    trigger: "manual",
    placement: "auto",
    html: true,
    title,
    content,
  });
  const end = new AbortController();
  const close = () => {
    end.abort();
    popover.dispose();
  };
  const closeFromOutside = ({ target }: Event) => {
    if (!(target as Element).closest(".popover")) close();
  };
  popover.show();
  content.focus();
  // The click that opened the popover hasn't ended yet, and would close it again.
  setTimeout(() => {
    const listen = (type: string, listener: (event: Event) => void) =>
      document.addEventListener(type, listener, { capture: true, signal: end.signal });
    listen("pointerdown", closeFromOutside);
    listen("contextmenu", closeFromOutside);
    listen("keydown", (event) => {
      if ((event as KeyboardEvent).key !== "Escape") return;
      close();
      anchor.focus();
    });
  });
}
