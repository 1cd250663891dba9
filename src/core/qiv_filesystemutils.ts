/** Whether code with access to the disk may work on this name, or on both names of a pair. */
export function validateFilename(_name: string, _debug = false): boolean {
  throw new Error("not built yet");
}
export function validateDirectories(_folders: string[], _listname = "", _verbose = true): string[] {
  throw new Error("not built yet");
}
export function addFilterDirectories(_folders: string[]): void {
  throw new Error("not built yet");
}
/** The system's folder for temporary files; none in pages of the web edition. */
export const tempdir: string | undefined = undefined;
