/**
 * What a page may load and run. It shows scans of patients, and in the desktop program it reaches the
 * disk: nothing runs there that doesn't come with the program, and no script or style is written into
 * the page. Data may come from any address that the user gives.
 */
export const contentPolicy = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self' http: https: ws: wss: data: blob:",
  "worker-src 'self'",
  "manifest-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
];
