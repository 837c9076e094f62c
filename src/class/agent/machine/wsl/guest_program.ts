/** The text of a program whose parts import each other as files would. No file of ours is ever in the guest. */
export function joinGuestProgram(modules: Record<string, string>, program: string): string {
  // Such a record is the same in both languages.
  return `import sys, types
for name, text in ${JSON.stringify(modules)}.items():
    sys.modules[name] = types.ModuleType(name)
    exec(compile(text, name, "exec"), sys.modules[name].__dict__)
${program}`;
}
