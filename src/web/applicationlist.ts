/** An application of the system, as the launcher and the desktop's menus show it. */
export interface ApplicationEntry {
  title: string;
  /** The name of its page without the ending, or a whole web address. */
  url: string;
  description: string;
  /** The address of a picture from the pages on; may be empty. */
  picture: string;
  /** Pixels of the window, before the scale of the display is applied. */
  width?: string;
  height?: string;
  /** Needs the disk. */
  desktoponly?: boolean;
  /** Not for the launcher. */
  hide?: boolean;
}
