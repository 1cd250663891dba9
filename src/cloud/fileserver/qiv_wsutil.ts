/** Constants that pages and the file server share. */

/** The server listens for commands on the first free port from this one on. */
export const initialPort = 24000;
/** @public */
export const finalPort = 24999;

/** How many milliseconds to wait for the answer to a request about a file's content. */
export const fileTimeout = 999_999;

/** The largest slice of an upload, in bytes. */
export const maxPayloadSize = 32 * 1024 * 1024;
