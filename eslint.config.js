import { createTypeScriptImportResolver } from "eslint-import-resolver-typescript";
import importX from "eslint-plugin-import-x";
import tseslint from "typescript-eslint";

/** Each room with the rooms below it that it may use; what those use is allowed too. */
const rooms = {
  core: [],
  dataobjects: ["core"],
  legacy: ["dataobjects"],
  wasm: ["dataobjects"],
  modules: ["legacy", "wasm"],
  coreweb: ["modules"],
  cloud: ["coreweb"],
  webcomponents: ["coreweb"],
  webworker: ["modules"],
  webtest: ["webcomponents"],
  export: ["cloud", "webcomponents", "webworker", "webtest"],
  web: ["export"],
};

function reachable(room) {
  return new Set([room, ...rooms[room].flatMap((next) => [...reachable(next)])]);
}

const arrows = Object.keys(rooms).flatMap((room) => {
  const allowed = reachable(room);
  return Object.keys(rooms)
    .filter((other) => !allowed.has(other))
    .map((other) => ({
      target: `./src/${room}`,
      from: `./src/${other}`,
      message: `The room "${room}" may not use "${other}" (see ARCHITECTURE.md).`,
    }));
});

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

export default tseslint.config(
  { ignores: ["build/", "node_modules/", "dovozavadi/assembly/", "src/images/", "test/fixtures/"] },
  ...tseslint.configs.recommended,
  {
    files: ["**/*.ts"],
    languageOptions: { parserOptions: { projectService: true } },
    rules: {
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
    plugins: { "import-x": importX },
    settings: {
      "import-x/resolver-next": [
        createTypeScriptImportResolver({ conditionNames: ["node", "import", "default"] }),
      ],
      "import-x/parsers": { "@typescript-eslint/parser": [".ts"] },
    },
    rules: {
      "import-x/no-cycle": ["error", { ignoreExternal: true }],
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
    files: ["*.config.*", "tools/**", "bench/**"],
    rules: { "import-x/no-default-export": "off" },
  },
);
