/** What pages and the file server have agreed on. */

/** The server listens for commands on the first free port from here on. */
export const initialPort = 24000;
/** @public */
export const finalPort = 24999;

/** Milliseconds to wait for the answer to a request that concerns the content of a file. */
export const fileTimeout = 999_999;

/** The largest slice of an upload, in bytes. */
export const maxPayloadSize = 32 * 1024 * 1024;
