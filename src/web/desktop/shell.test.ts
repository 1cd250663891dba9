/*
 * Drives a `Shell` over a host made of plain records, with real page files in a temporary folder.
 * `start` builds and starts the shell, and returns what the host recorded together with helpers.
 * The tests then play the user and the pages: `follow` clicks a link, `tell` sends a message, and
 * `onClosed` closes a window. An index in `windows` is the host's id of that window, not the slot
 * in the shell: a viewer opened first has id 0 but slot 1, since slot 0 is kept for the launcher.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageMessage } from "../../core/platform/types.js";
import type { MenuEntry, PageLink, ShellHost, WindowRequest } from "./host.js";
import { PageFiles } from "./pagefiles.js";
import { Shell } from "./shell.js";

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "desktop-"));
  fs.mkdirSync(path.join(folder, "app/images"), { recursive: true });
  fs.copyFileSync("src/images/tools.json", path.join(folder, "app/images/tools.json"));
  // `mine` lies beside the served `app` folder: a page that exists but must not open.
  for (const page of ["app/index", "app/viewer", "app/editor", "mine"]) {
    fs.writeFileSync(path.join(folder, `${page}.html`), page);
  }
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

/** Starts a shell whose windows are records. */
function start(words: string[], system: NodeJS.Platform = "linux") {
  const windows: (WindowRequest & {
    shown: number;
    isVisible: boolean;
    follow(a: string): void;
  })[] = [];
  const menus: MenuEntry[][] = [];
  const lines: string[] = [];
  const browsed: string[] = [];
  let receive: (message: PageMessage, payload: unknown, sender: PageLink) => void;
  const host = {
    system,
    isDevelopment: false,
    print: (line: string) => void lines.push(line),
    getDisplay: () => ({ width: 1920, height: 1000, scale: 1 }),
    openWindow(request: WindowRequest) {
      const window = {
        ...request,
        shown: 0,
        isVisible: !request.isKept,
        follow: (_: string) => {},
      };
      windows.push(window);
      return {
        id: windows.length - 1,
        // `++window.shown` is at least 1, so the double negation makes the window visible while
        // the calls are counted.
        show: () => void (window.isVisible = !!++window.shown),
        hide: () => void (window.isVisible = false),
        routeLinks: (open: (address: string) => void) => void (window.follow = open),
      };
    },
    openInBrowser: (address: string) => void browsed.push(address),
    ask: vi.fn(async () => 0),
    setMenus: (...entries: MenuEntry[][]) => void menus.push(...entries),
    showToolsOfFocusedWindow: vi.fn(),
    // The shell registers its listener in the constructor, so `receive` is set before `tell` can
    // be used.
    onMessage: (listener: typeof receive) => void (receive = listener),
    exit: vi.fn(),
  } satisfies ShellHost;
  const pages = new PageFiles("qivara://pages", path.join(folder, "app"));
  const shell = new Shell(host, pages, ["qivara", ...words], folder);
  shell.start();
  /** Sends a message from the page of the window `id`, and returns the answers. */
  const tell = (message: PageMessage, payload = "", id = 0) => {
    // Each call has its own array. The shell keeps the sender of `console-ready`, so that array
    // goes on filling after `tell` has returned.
    const answers: unknown[] = [];
    const sender = { id, send: (...answer: unknown[]) => void answers.push(answer) };
    receive(message, payload, sender);
    return answers;
  };
  /** The pages of all windows, by their names. */
  const names = () => windows.map(({ address }) => path.basename(address));
  const page = (name: string) => pages.addressOf(name);
  return { shell, host, windows, menus, lines, browsed, tell, names, page };
}

test("the start page is one of the program's own, and else the launcher opens", () => {
  expect(start(["viewer"]).names()).toEqual(["viewer.html"]);
  expect(start([path.join(folder, "app/viewer.html")]).names()).toEqual(["viewer.html"]);
  // Somebody may have put this page beside a scan. If it opened, it could reach the disk.
  fs.writeFileSync(path.join(folder, "scan.nii.gz.html"), "");
  // The first two names lead out of the served folder; the last two are looked up inside it, where
  // no such page exists.
  for (const other of [path.join(folder, "scan.nii.gz"), "../scan.nii.gz", "scan.nii.gz", "mine"]) {
    expect(start([other]).names(), other).toEqual(["index.html"]);
  }
  const { names, lines, windows } = start(["wrong", "a.nii"]);
  expect(names()).toEqual(["index.html"]);
  expect(lines).toContainEqual(
    expect.stringMatching(/^\[\d\d:\d\d:\d\d\] The starting file= wrong.html {2}does not/),
  );
  // The launcher takes the size of the page that was meant.
  expect(windows[0]).toMatchObject({ width: 1024, height: 900 });
  expect(start([]).windows[0]).toMatchObject({ width: 650, height: 600 });
});

test("links open further windows, the launcher once, and only the web outside", () => {
  const { names, windows, browsed, lines, page } = start(["viewer"]);
  // Taken after the start, when the shell has already replaced the empty `follow` of the record.
  const [{ follow }] = windows;
  follow(page("index.html"));
  expect(windows[1]).toMatchObject({ width: 650, height: 600 });
  follow(page("index.html"));
  // Opening a window doesn't call `show`, so the count comes from the second link alone.
  expect(windows[1].shown).toBe(1);
  follow(`${page("editor.html")}?restorestate=a%2Fb.state`);
  expect(names()).toEqual(["viewer.html", "index.html", "editor.html?restorestate=a%2Fb.state"]);
  follow("https://example.org/help");
  expect(browsed).toEqual(["https://example.org/help"]);
  // In turn: an own page under another scheme, a page outside the folder, an own file that is no
  // page, a different host, and a script. None begins with http or https, so the browser doesn't
  // get them either.
  const refused = [
    `file://${folder}/app/viewer.html`,
    page("../mine.html"),
    page("images/tools.json"),
    "qivara://other/app/viewer.html",
    "javascript:alert(1)",
  ];
  refused.forEach(follow);
  expect(windows).toHaveLength(3);
  expect(browsed).toHaveLength(1);
  expect(lines.filter((line) => line.includes("Refused to open"))).toHaveLength(refused.length);
});

test("the files of a command line go to the application that it opens", () => {
  for (const name of ["here.nii", "elsewhere.nii"]) fs.writeFileSync(path.join(folder, name), "");
  const { tell, windows, page, shell, names } = start([
    "viewer",
    "here.nii",
    "https://a.org/b.nii",
  ]);
  // `here.nii` exists in the working folder and becomes a full path. The web address matches no
  // file there and stays as it was.
  const files = [path.join(folder, "here.nii"), "https://a.org/b.nii"];
  expect(tell("arguments", "Viewer")).toEqual([["arguments-reply", files]]);
  shell.createOrShowMainWindow();
  windows[0].follow(page("editor.html"));
  // The viewer took the waiting files when it opened, so the editor, with id 2, gets no answer
  // instead of an empty list.
  expect(tell("arguments", "", 2)).toEqual([]);
  // The files stay with their window, so a page that asks again is answered again.
  expect(tell("arguments")).toHaveLength(1);

  // The program is started a second time, from another folder.
  shell.startAgain(["qivara", "editor", "../elsewhere.nii"], path.join(folder, "app"));
  expect(names()).toEqual(["viewer.html", "index.html", "editor.html", "editor.html"]);
  // `../elsewhere.nii` is resolved from `app`, the folder of the second start, not from that of
  // the first.
  const late = [["arguments-reply", [path.join(folder, "elsewhere.nii")]]];
  expect(tell("arguments", "", 3)).toEqual(late);
  shell.startAgain(["qivara"], folder);
  // A start without a page shows the launcher that is already open: still four windows, and its
  // first `show`.
  expect([windows.length, windows[1].shown]).toEqual([4, 1]);
  expect(start(["viewer"]).tell("arguments")).toEqual([]);
});

test("lines of long jobs go to the console from its first use on", () => {
  const { tell, windows, lines, host } = start(["viewer"]);
  tell("console-line", "early");
  expect(lines.at(-1)).toBe("early");
  // Has no effect, as no console page has reported yet.
  tell("clear-console");
  tell("show-console");
  const [, console] = windows;
  expect(console).toMatchObject({ width: 800, height: 500, isVisible: true });
  // The page of the console is still loading.
  tell("console-line", "meanwhile");
  const received = tell("console-ready");
  tell("console-line", "late");
  tell("clear-console");
  // "meanwhile" is missing here, since it came before `console-ready` and was printed instead.
  expect(received).toEqual([
    ["add-text", "late"],
    ["clear-text", ""],
  ]);
  expect(lines.at(-1)).toBe("meanwhile");
  tell("show-console");
  expect(windows).toHaveLength(2);
  // Closing forgets the window and its page together, so lines are printed again and the next
  // `show-console` opens a new window.
  console.onClosed!();
  tell("console-line", "orphan");
  expect(lines.at(-1)).toBe("orphan");
  tell("show-console");
  expect(windows).toHaveLength(3);
  // The program ends although the console window is still there.
  windows[0].onClosed!();
  // The console isn't in the shell's list of windows, so closing the viewer empties that list and
  // ends the program.
  expect(windows[2].isVisible).toBe(false);
  expect(host.exit).toHaveBeenCalledWith(0);
});

test("on macOS the program may go on without windows, and its menus open new ones", async () => {
  const { host, windows, menus, names } = start(["viewer"], "darwin");
  const [dock, application] = menus;
  const [main] = application;
  // Without this menu no key copies or pastes on macOS.
  expect(application).toContain("edit");
  const entry = (entries: MenuEntry[], label: string) =>
    entries.find((entry) => typeof entry === "object" && entry.label === label) as unknown as {
      choose(): void;
      submenu: MenuEntry[];
    };
  windows[0].onClosed!();
  // The stub answers 0, the index of "Cancel", so the program goes on.
  await vi.waitFor(() => expect(host.ask).toHaveBeenCalledOnce());
  expect(host.exit).not.toHaveBeenCalled();
  entry(dock, "Application Selector").choose();
  const { submenu } = entry(dock, "Tools");
  // One entry for each tool in `tools.json`; a tool added there changes this number.
  expect(submenu).toHaveLength(8);
  entry(submenu, "Image Editor").choose();
  expect(names()).toEqual(["viewer.html", "index.html", "editor.html"]);

  const exit = entry((main as { submenu: MenuEntry[] }).submenu, "Exit");
  // 1 is the index of "Quit", and holds for this one question.
  host.ask.mockResolvedValueOnce(1);
  exit.choose();
  await vi.waitFor(() => expect(host.exit).toHaveBeenCalledWith(0));
  // One question came from closing the last window, the other from "Exit" while windows were open.
  // With none open, "Exit" would end the program without asking.
  expect(host.ask).toHaveBeenCalledTimes(2);
});
