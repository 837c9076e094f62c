import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import Module, { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { constants, Script } from 'node:vm';

/** What Node has compiled each module to, under the module's file and state. */
type CompiledCode = Map<string, Buffer>;

let save: (() => Promise<void>) | undefined;

const DIGEST_BYTES = 20;

/** Node's own loader, which compiles and runs the text of every module through this method. */
interface Loader {
  _compile(this: NodeJS.Module, text: string, file: string): unknown;
}

/**
 * Keeps the program's modules compiled from one start to the next: half the time in which they load, and a processor
 * that the browser can use meanwhile. From version 22 on Node does so by itself.
 */
export function keepCompiledCode(path: string): void {
  const { enableCompileCache } = Module as { enableCompileCache?: (folder: string) => unknown };
  if (enableCompileCache) enableCompileCache(path);
  else keepInFile(path);
}

/** To be called once the program has started: by then the functions that a start calls are compiled as well. */
export async function saveCompiledCode(): Promise<void> {
  await save?.();
}

function keepInFile(path: string): void {
  const known = readCode(path);
  const used: CompiledCode = new Map();
  const fresh = new Map<string, Script>();
  (Module.prototype as unknown as Loader)._compile = function (text, file) {
    const state = describe(file);
    const cachedData = known.get(state);
    const script = new Script(Module.wrap(text), {
      filename: file,
      cachedData,
      importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
    });
    // What another version of Node has compiled is rejected.
    if (cachedData && !script.cachedDataRejected) used.set(state, cachedData);
    else fresh.set(state, script);
    const run = script.runInThisContext();
    return run.call(this.exports, this.exports, createRequire(file), this, file, dirname(file));
  };
  save = async () => {
    if (fresh.size === 0) return;
    for (const [state, script] of fresh) {
      used.set(state, script.createCachedData());
      fresh.delete(state);
      // Keys that somebody types in a terminal have their turn in between.
      await nextTurn();
    }
    await writeCode(path, used);
  };
}

/**
 * A module's file and state. The time of its last change of any kind (`ctime`) can't be set, while files that a package
 * brings have the date of that package as their `mtime`.
 */
function describe(file: string): string {
  const { ctimeMs, size } = statSync(file);
  return `${file} ${ctimeMs} ${size}`;
}

function readCode(path: string): CompiledCode {
  try {
    // Compiled code is run unseen, and in a folder that others can write to it may be somebody else's.
    if (process.getuid && statSync(path).uid !== process.getuid()) return new Map();
    const file = readFileSync(path);
    const code = file.subarray(DIGEST_BYTES);
    // Node doesn't check the code either, and one wrong bit would end every start.
    return digest(code).equals(file.subarray(0, DIGEST_BYTES)) ? deserialize(code) : new Map();
  } catch {
    // The first start has no compiled code.
    return new Map();
  }
}

/** Against damage, not against people: the fastest one will do. */
function digest(bytes: Buffer): Buffer {
  return createHash('sha1').update(bytes).digest();
}

async function writeCode(path: string, code: CompiledCode): Promise<void> {
  try {
    const bytes = serialize(code);
    await writeFile(`${path}.${process.pid}`, Buffer.concat([digest(bytes), bytes]), { mode: 0o600 });
    await rename(`${path}.${process.pid}`, path);
  } catch {
    // Without compiled code the next start only takes longer.
  }
}
