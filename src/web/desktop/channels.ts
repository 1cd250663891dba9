/**
 * Scheme of the program's own pages. Under file addresses they would share their stores with any
 * other page on the disk.
 */
export const pagesScheme = "qivara";
export const pagesAddress = `${pagesScheme}://pages`;

/**
 * Channels for what the bridge asks of Electron's main process, besides the messages for the shell.
 */
export const fileDialogChannel = "file-dialog";
export const toggleToolsChannel = "toggle-devtools";
