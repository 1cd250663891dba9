/** An application of the system, as the launcher and the desktop's menus show it. */
export interface ApplicationEntry {
  title: string;
  /** The name of its page without the ending, or a whole web address. */
  url: string;
  description: string;
  /** Address of a picture, relative to the pages; may be empty. */
  picture: string;
  /** Size of the window in pixels, before the scale of the display is applied. */
  width?: string;
  height?: string;
  /** Set for applications that need the disk. */
  desktoponly?: boolean;
  /** Set for applications that the launcher doesn't show. */
  hide?: boolean;
}
