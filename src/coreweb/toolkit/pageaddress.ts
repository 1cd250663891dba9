/** The address without its query and fragment. */
export function plainAddress(address: string): string {
  return address.split(/[?#]/, 1)[0];
}

/** The name of the page, such as "viewer" for viewer.html; "" if the address names no file. */
export function pageName(address: string): string {
  const file = plainAddress(address).split("/").at(-1)!;
  const end = file.indexOf(".html");
  return end < 0 ? "" : file.slice(0, end);
}

/** The folder of the page, up to and including its last "/". */
export function pageFolder(address: string): string {
  const plain = plainAddress(address);
  const namesFile = plain.includes(".html") || address.includes("#");
  return namesFile ? plain.slice(0, plain.lastIndexOf("/") + 1) : plain;
}

/** The local time as month/day/year and hour:minute:second, such as 3/9/7 8:05:03. */
export function timestamp(time: Date): string {
  const day = [time.getMonth() + 1, time.getDate(), time.getFullYear() % 100].join("/");
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${day} ${time.getHours()}:${twoDigits(time.getMinutes())}:${twoDigits(time.getSeconds())}`;
}
