/** Tells from the lock files whether the packages have to be installed. */

const allows = (list, value) =>
  !list || list.includes(value) || (list[0]?.startsWith("!") && !list.includes(`!${value}`));

/** What the packages with programs of their own are made for, in the words of npm. */
export function describeMachine() {
  const { platform, arch, report } = process;
  report.excludeNetwork = true;
  const isGlibc = platform === "linux" && !!report.getReport().header.glibcVersionRuntime;
  return { os: platform, cpu: arch, libc: isGlibc ? "glibc" : "musl" };
}

/**
 * Whether a wanted package is not there as wanted. Optional ones count when they are made for this
 * machine: npm leaves them out in silence where Node.js is too old for them.
 */
export function isAnyMissing(wanted, present, machine) {
  const isForHere = ({ os, cpu, libc }) =>
    (os || cpu) && allows(os, machine.os) && allows(cpu, machine.cpu) && allows(libc, machine.libc);
  return Object.entries(wanted).some(
    ([path, entry]) =>
      path && (!entry.optional || isForHere(entry)) && present[path]?.version !== entry.version,
  );
}
