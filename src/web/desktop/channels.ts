/** Pages have a scheme of their own: those from the disk could not keep anything apart from others. */
export const pagesScheme = "qivara";
export const pagesAddress = `${pagesScheme}://pages`;

/** What the bridge asks of Electron's main process, besides the messages for the shell. */
export const fileDialogChannel = "file-dialog";
export const toggleToolsChannel = "toggle-devtools";
