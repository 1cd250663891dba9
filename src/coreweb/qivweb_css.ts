/** The colours of the dark or the bright mode, for the program's own style classes. */
export interface ColorSet {
  name: string;
  activecolor: string;
  background2: string;
  background3: string;
  background4: string;
  foreground: string;
  passivecolor: string;
  passivecolor0: string;
  passivecolor2: string;
  canvascolor: string;
  indexbg: string;
  carouselbg: string;
}

const darkColors: ColorSet = {
  name: "dark",
  activecolor: "#440000",
  background2: "#202020",
  background3: "#505050",
  background4: "#444444",
  foreground: "#ffffff",
  passivecolor: "#303030",
  passivecolor0: "#282828",
  passivecolor2: "#383838",
  canvascolor: "#000000",
  indexbg: "rgb(28,45,64)",
  carouselbg: "#000011",
};

const brightColors: ColorSet = {
  name: "bright",
  activecolor: "#ffcfcf",
  background2: "#dddddd",
  background3: "#cecece",
  background4: "#bbbbbb",
  foreground: "#111111",
  passivecolor: "#e8dfdf",
  passivecolor0: "#f8f0f0",
  passivecolor2: "#e0d7d7",
  canvascolor: "rgb(219,219,224)",
  indexbg: "rgb(228,210,192)",
  carouselbg: "#222211",
};

let dark = true;
let applied = false;
let sheet: CSSStyleSheet | null = null;

/**
 * Sets a background colour. It also becomes a variable, for parts inside that must be opaque, such
 * as a table's fixed head.
 */
function surface(color: string): string {
  return `--qiv-surface: ${color}; background-color: ${color};`;
}

/** The rules that both modes share, in the colours of one of them. */
export function commoncss(colors: ColorSet): string {
  return `/* qivwebinternal ${colors.name} */
.qivwebmniviewer { background-color: ${colors.canvascolor}; }
.qivwebindexbg { background-color: ${colors.indexbg}; }
.qivwebcarousel { color: #ffffff; background-color: ${colors.carouselbg}; }
.qivwebdock { ${surface(colors.passivecolor0)} }
.qivwebpanel { ${surface(colors.passivecolor)} }
.qivwebpanel2 { ${surface(colors.passivecolor2)} }
.qivwebactive { ${surface(colors.activecolor)} }
.qivwebelement { color: ${colors.foreground}; background-color: ${colors.background2}; font-size: 11px; }
.qivwebselect { color: ${colors.foreground}; background-color: ${colors.background3}; }
.qivwebdropdownitem { font-size: 13px; margin-bottom: 2px; }
.qivweb-file-dialog { color: ${colors.foreground}; background-color: ${colors.background4}; }
.lil-gui {
  --font-size: 11px;
  --font-family: "Helvetica Neue", Helvetica, Arial, sans-serif;
  --background-color: transparent;
  --title-background-color: transparent;
  --text-color: ${colors.foreground};
  --title-text-color: ${colors.foreground};
  --number-color: var(--qiv-accent);
  --string-color: ${colors.foreground};
}
`;
}

export function darkmode(): string {
  return `.qivwebmnislider { background-color: #000000; }
.lil-gui { --widget-color: #444444; --hover-color: #505050; --focus-color: #5a5a5a; }
`;
}

export function brightmode(): string {
  return `body { background-color: #f0e8e8; }
.qivwebmnislider { background-color: #888888; }
.qivweb-file-list, .qivweb-favorite-bar { border: 1px solid rgb(229,229,229); }
.lil-gui { --widget-color: #cfcfcf; --hover-color: #dcdcdc; --focus-color: #e9e9e9; }
`;
}

export function getDarkModeCSSString(isDarkMode: boolean): string {
  return isDarkMode ? commoncss(darkColors) + darkmode() : commoncss(brightColors) + brightmode();
}

/**
 * Adds the rules after all other style sheets of the page. They replace the rules of the last call.
 */
export function applycss(css: string): void {
  // The content policy of the pages forbids style elements and style attributes.
  sheet ??= new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets = [
    ...document.adoptedStyleSheets.filter((other) => other !== sheet),
    sheet,
  ];
}

/** Keeps the theme for the next page, which starts before the user's preferences have loaded. */
function keepForFirstPaint(theme: string): void {
  try {
    localStorage.setItem("qivtheme", theme);
  } catch (error) {
    console.log("---- The next page starts dark", error);
  }
}

/** Applies the dark or the bright mode; only the first call counts unless it is forced. */
export function setDarkMode(d = true, force = false): void {
  if (applied && !force) return;
  dark = d;
  applied = true;
  const theme = d ? "dark" : "light";
  document.documentElement.dataset.bsTheme = theme;
  // A page may set colours by itself, as examples do. That is no choice of the user.
  if (force) keepForFirstPaint(theme);
  applycss(getDarkModeCSSString(d));
}

export function isDark(): boolean {
  return dark;
}

/**
 * Whether the page is bright. WebKit may run scripts before the style sheets have loaded; then only
 * the name of the theme tells.
 */
function isPageBright(): boolean {
  const { backgroundColor } = getComputedStyle(document.body);
  if (backgroundColor !== "rgba(0, 0, 0, 0)") return backgroundColor.includes("255");
  return document.documentElement.dataset.bsTheme === "light";
}

/** Chooses the mode that fits the page, unless one was applied already. Gives true for dark. */
export function setAutoColorMode(): boolean {
  if (!applied) setDarkMode(!isPageBright());
  return dark;
}

/** Changes to the other mode. Gives true for dark. */
export function toggleColorMode(): Promise<boolean> {
  setDarkMode(!dark, true);
  return Promise.resolve(dark);
}
