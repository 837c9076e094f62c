/**
 * Joins modules into the text of one program, in which they import each other as files would. No file of ours
 * is ever in the guest.
 */
export function joinGuestProgram(modules: Record<string, string>, program: string): string {
  // The record is written as JSON, which Python reads, too.
  return `import sys, types
for name, text in ${JSON.stringify(modules)}.items():
    sys.modules[name] = types.ModuleType(name)
    exec(compile(text, name, "exec"), sys.modules[name].__dict__)
${program}`;
}
