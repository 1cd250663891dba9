/** Tells from the lock files whether the packages have to be installed. */

const allows = (list, value) =>
  !list || list.includes(value) || (list[0]?.startsWith("!") && !list.includes(`!${value}`));

/** Describes this machine in npm's terms, to find the packages with programs for it. */
export function describeMachine() {
  const { platform, arch, report } = process;
  report.excludeNetwork = true;
  const isGlibc = platform === "linux" && !!report.getReport().header.glibcVersionRuntime;
  return { os: platform, cpu: arch, libc: isGlibc ? "glibc" : "musl" };
}

/**
 * Whether a wanted package is missing or has another version. Optional packages only count if they
 * are made for this machine: npm silently leaves them out if Node.js is too old for them.
 */
export function isAnyMissing(wanted, present, machine) {
  const isForHere = ({ os, cpu, libc }) =>
    (os || cpu) && allows(os, machine.os) && allows(cpu, machine.cpu) && allows(libc, machine.libc);
  return Object.entries(wanted).some(
    ([path, entry]) =>
      path && (!entry.optional || isForHere(entry)) && present[path]?.version !== entry.version,
  );
}
