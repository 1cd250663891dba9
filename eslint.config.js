import { readdirSync } from "node:fs";
import { join } from "node:path";
import { createTypeScriptImportResolver } from "eslint-import-resolver-typescript";
import importX from "eslint-plugin-import-x";
import tseslint from "typescript-eslint";
import { oneSpelling } from "./tools/lint/onespelling.mjs";
import { unusedNames } from "./tools/lint/unusednames.mjs";

/** Each room with the rooms below it that it may use; what those use is allowed too. */
const rooms = {
  core: [],
  dataobjects: ["core"],
  algorithms: ["dataobjects"],
  wasm: ["dataobjects"],
  modules: ["algorithms", "wasm"],
  coreweb: ["modules"],
  cloud: ["coreweb"],
  webcomponents: ["coreweb"],
  webworker: ["modules"],
  webtest: ["webcomponents"],
  export: ["cloud", "webcomponents", "webworker", "webtest"],
  web: ["export"],
};

/** The folders of the image algorithms in script. */
const algorithmFolders = {
  slices: [],
  filters: ["slices"],
  connectivity: ["filters"],
  spect: ["filters"],
};

/** The folders of the processing modules, each free to use those before it. */
const moduleFolders = inOrder([
  ...["framework", "intensity", "geometry", "segmentation", "registration", "series", "quality"],
  ...["networks", "spect", "import"],
]);

const viewers = ["viewer", "orthogonal", "mosaic"];

/**
 * Tools and applications never use each other: they meet through the elements of their page. Only
 * the comparison of SPECT scans is an application of its own, made out of the common one.
 */
const elementFolders = {
  page: [],
  colors: ["page"],
  viewer: ["page", "colors"],
  orthogonal: ["viewer"],
  mosaic: ["viewer"],
  snapshot: viewers,
  processing: viewers,
  editing: viewers,
  regions: viewers,
  connectivity: viewers,
  coordinates: viewers,
  import: viewers,
  application: viewers,
  spect: ["application"],
};

function inOrder(names) {
  return Object.fromEntries(names.map((name, i) => [name, names.slice(0, i)]));
}

/** Folders without code, or with a rule of their own. */
const otherFolders = ["images", "background"];

/** Forbids each folder of `base` to use those that its arrows don't lead to. */
function arrowsBetween(base, folders) {
  for (const entry of readdirSync(join(import.meta.dirname, base), { withFileTypes: true })) {
    if (entry.isDirectory() && !(entry.name in folders) && !otherFolders.includes(entry.name))
      throw new Error(`Say here what ${base}/${entry.name} may use, and in ARCHITECTURE.md.`);
  }
  const reachable = (name) => new Set([name, ...folders[name].flatMap((to) => [...reachable(to)])]);
  const names = Object.keys(folders);
  return names.flatMap((name) => {
    const allowed = reachable(name);
    return names
      .filter((other) => !allowed.has(other))
      .map((other) => ({
        target: `${base}/${name}`,
        from: `${base}/${other}`,
        message: `"${name}" may not use "${other}" (see ARCHITECTURE.md).`,
      }));
  });
}

const arrows = [
  ...arrowsBetween("./src", rooms),
  ...arrowsBetween("./src/algorithms", algorithmFolders),
  ...arrowsBetween("./src/modules", moduleFolders),
  ...arrowsBetween("./src/webcomponents", elementFolders),
  {
    // Tests run modules as scripts do, by their names.
    target: Object.keys(moduleFolders).map((name) => `./src/modules/${name}/!(*.test).ts`),
    from: [
      "./src/modules/moduleindex.ts",
      "./src/modules/modulelist.ts",
      "./src/modules/background",
    ],
    message: "The registry and the background worker know the modules, not the other way round.",
  },
  {
    target: "./src/**/!(qiv_imagesmoothreslice.test).ts",
    from: ["qiv_imagealgorithms", "qiv_imagesmoothreslice"].map(
      (name) => `./src/algorithms/${name}.ts`,
    ),
    message: "Only scripts need this file. Import the one that does the work.",
  },
];

const markupMessage =
  "Text is shown as text and markup comes from lit-html templates; see the toolkit's markup().";

/** What makes markup of any text that it is given. */
const unsafeProperties = [
  "innerHTML",
  "outerHTML",
  "insertAdjacentHTML",
  "setHTMLUnsafe",
  "createContextualFragment",
  "srcdoc",
];

/** What a viewer shows may be somebody's work. */
const replacements = {
  selector:
    "CallExpression[callee.property.name=/^(setimage|setobjectmap|clearobjectmap)$/]" +
    ":not(CallExpression[callee.name='replaceWork'] CallExpression)",
  message: "Replace what a viewer shows within replaceWork(), which asks before work is lost.",
};

/** Those who keep what they replace, in a history or a record, and the viewers themselves. */
const keepers = [
  "src/webcomponents/{colors,viewer,orthogonal,mosaic,spect,connectivity}/**",
  "src/webcomponents/processing/qivweb_{simplealgorithmcontroller,modulemanager}element.ts",
  "src/webcomponents/editing/qivweb_painttoolelement.ts",
];

export default tseslint.config(
  { ignores: ["build/", "node_modules/", "dovozavadi/assembly/", "src/images/", "test/fixtures/"] },
  ...tseslint.configs.recommended,
  {
    files: ["**/*.ts"],
    languageOptions: { parserOptions: { projectService: true } },
    plugins: { local: { rules: { "one-spelling": oneSpelling, "unused-names": unusedNames } } },
    rules: {
      "local/one-spelling": "error",
      "@typescript-eslint/no-floating-promises": "error",
      "@typescript-eslint/no-misused-promises": ["error", { checksVoidReturn: false }],
      "@typescript-eslint/consistent-type-imports": "error",
      "@typescript-eslint/switch-exhaustiveness-check": [
        "error",
        { considerDefaultExhaustiveForUnions: true },
      ],
      "@typescript-eslint/no-unused-vars": ["error", { argsIgnorePattern: "^_" }],
    },
  },
  {
    // Those of tests and tools are called by other programs.
    files: ["src/**/*.ts"],
    rules: { "local/unused-names": "error" },
  },
  {
    plugins: { "import-x": importX },
    settings: {
      "import-x/resolver-next": [
        createTypeScriptImportResolver({ conditionNames: ["node", "import", "default"] }),
      ],
      "import-x/parsers": { "@typescript-eslint/parser": [".ts"] },
    },
    rules: {
      "import-x/no-cycle": ["error", { ignoreExternal: true, includeTypes: true }],
      "import-x/no-default-export": "error",
      "import-x/no-restricted-paths": ["error", { zones: arrows }],
      eqeqeq: "error",
      "no-restricted-properties": [
        "error",
        ...unsafeProperties.map((property) => ({ property, message: markupMessage })),
        ...["write", "writeln"].map((property) => ({
          object: "document",
          property,
          message: markupMessage,
        })),
      ],
      "no-restricted-imports": [
        "error",
        { patterns: [{ group: ["lit-html/directives/unsafe-*"], message: markupMessage }] },
      ],
      "no-eval": "error",
      "no-new-func": "error",
    },
  },
  {
    files: ["src/webcomponents/**"],
    ignores: [...keepers, "**/*.test.ts"],
    rules: { "no-restricted-syntax": ["error", replacements] },
  },
  {
    files: ["*.config.*", "tools/**", "bench/**"],
    rules: { "import-x/no-default-export": "off" },
  },
);
