/**
 * Makes a lint rule about names that needs to know the whole program. `collect` goes through all
 * files once. `check` gets its result and one file, and yields the names to change, each with a
 * message.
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
