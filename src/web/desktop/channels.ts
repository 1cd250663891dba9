/** How windows and their pages are known, to the shell and to the bridge in them. */
export const pagesAddress = "qivara://pages";

/** What the bridge asks of Electron's main process, besides the messages for the shell. */
export const fileDialogChannel = "file-dialog";
export const toggleToolsChannel = "toggle-devtools";
