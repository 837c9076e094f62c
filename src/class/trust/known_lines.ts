import { HashedNames } from './hashed_names';

/**
 * Matches the names of a line with a key. Lines of certificate authorities are skipped, since servers are
 * only asked for plain keys.
 */
const NAMES = /^\s*(?:@revoked\s+)?([^\s#@]\S*)\s+\S+\s+\S/;

/**
 * The lines of a `known_hosts` file, with an index of their names. After some years there can be ten
 * thousand.
 */
export class KnownLines {
  private readonly plain = new Map<string, string[]>();
  private readonly hashed = new Map<string, string[]>();
  private readonly patterns: { names: string[]; line: string }[] = [];
  private readonly hashedNames: HashedNames;

  /** What `before` has looked up among the hashed names is kept as long as these are the same. */
  constructor(
    readonly all: string[],
    before?: KnownLines,
  ) {
    for (const line of all) {
      const names = NAMES.exec(line)?.[1] ?? '';
      if (names.startsWith('|1|')) put(this.hashed, names, line);
      else if (/[*?!]/.test(names)) this.patterns.push({ names: names.toLowerCase().split(','), line });
      else if (names) for (const name of names.toLowerCase().split(',')) put(this.plain, name, line);
    }
    const hashes = [...this.hashed.keys()];
    const known = before?.hashedNames;
    const isSame =
      known?.hashes.length === hashes.length && hashes.every((hash, at) => hash === known.hashes[at]);
    this.hashedNames = isSame ? known : new HashedNames(hashes);
  }

  /** The lines about a server. */
  find(name: string): string[] {
    return [
      ...(this.plain.get(name) ?? []),
      ...this.patterns.filter(({ names }) => matches(names, name)).map(({ line }) => line),
      ...this.hashedNames.find(name).flatMap((hash) => this.hashed.get(hash) ?? []),
    ];
  }

  /** Looks up the hashed names in a thread, so that `find` doesn't hold up the program. */
  lookUp(name: string): Promise<void> {
    return this.hashedNames.lookUp(name);
  }
}

function put(index: Map<string, string[]>, name: string, line: string): void {
  const lines = index.get(name);
  if (lines) lines.push(line);
  else index.set(name, [line]);
}

/** Patterns that begin with "!" exclude a name. */
function matches(patterns: string[], name: string): boolean {
  return (
    patterns.some((pattern) => !pattern.startsWith('!') && fits(pattern, name)) &&
    !patterns.some((pattern) => pattern.startsWith('!') && fits(pattern.slice(1), name))
  );
}

function fits(pattern: string, name: string): boolean {
  if (!/[*?]/.test(pattern)) return pattern === name;
  const expression = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.');
  return new RegExp(`^${expression}$`).test(name);
}
