/**
 * Makes a lint rule about names that only the whole program can judge. `collect` looks through all its
 * files, once; `check` gets what that gave and one file, and yields the names to mend with a message.
 */
export function programRule(collect, check) {
  const known = new WeakMap();
  return {
    meta: { type: "suggestion", schema: [] },
    create(context) {
      const { program, esTreeNodeToTSNodeMap } = context.sourceCode.parserServices;
      return {
        Program(node) {
          if (!known.has(program)) {
            const files = program.getSourceFiles().filter((file) => !file.isDeclarationFile);
            known.set(program, collect(files));
          }
          for (const [name, message] of check(known.get(program), esTreeNodeToTSNodeMap.get(node)))
            context.report({ loc: context.sourceCode.getLocFromIndex(name.getStart()), message });
        },
      };
    },
  };
}
