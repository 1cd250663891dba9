/** Applies the dark or the bright mode; only the first call counts unless it is forced. */
export function setDarkMode(_d = true, _force = false): void {
  throw new Error("not built yet");
}
export function isDark(): boolean {
  throw new Error("not built yet");
}
/** Unless a mode was applied already, chooses the one that fits the page; true for dark. */
export function setAutoColorMode(): boolean {
  throw new Error("not built yet");
}
/** Changes to the other mode and gives it; true for dark. */
export function toggleColorMode(): Promise<boolean> {
  throw new Error("not built yet");
}
