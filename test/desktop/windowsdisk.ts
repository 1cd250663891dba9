/** File names as they are on Windows: the file /scans/a.nii is "C:\scans\a.nii" there. */

export const toWindows = (name: string) => `C:${name.replaceAll("/", "\\")}`;

const fromWindows = (name: unknown) =>
  typeof name === "string" ? name.replace(/^C:(?=[\\/])/i, "").replaceAll("\\", "/") : name;

/** Changes Node's functions for files, so that they take Windows names. */
export function takingWindowsNames<Part extends object>(lent: Part): Part {
  return new Proxy(lent, {
    get(owner, name) {
      const part: unknown = Reflect.get(owner, name);
      const takesNames = typeof part === "function" || name === "promises";
      return takesNames ? takingWindowsNames(part as object) : part;
    },
    apply: (call, owner, values) =>
      Reflect.apply(call as () => unknown, owner, values.map(fromWindows)),
  });
}
