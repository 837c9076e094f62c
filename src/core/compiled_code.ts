import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import Module, { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { constants, Script } from 'node:vm';

/** The compiled code of each module, by the module's file and state. */
type CompiledCode = Map<string, Buffer>;

let save: (() => Promise<void>) | undefined;

const DIGEST_BYTES = 20;

/** Node's own loader. It compiles and runs every module by this method. */
interface Loader {
  _compile(this: NodeJS.Module, text: string, file: string): unknown;
}

/**
 * Keeps the program's compiled modules for the next start. They then load in half the time, and the browser
 * can use the processor meanwhile. From version 22 on Node does this by itself.
 */
export function keepCompiledCode(path: string): void {
  const { enableCompileCache } = Module as { enableCompileCache?: (folder: string) => unknown };
  if (enableCompileCache) enableCompileCache(path);
  else keepInFile(path);
}

/** Call this after the start, when the functions that a start uses are compiled too. */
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
    // Node rejects code that another version has compiled.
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
      // Waits a turn, so that keys typed in a terminal are handled in between.
      await nextTurn();
    }
    await writeCode(path, used);
  };
}

/**
 * Describes a module by its file and state. The time of its last change of any kind (`ctime`) is used, since
 * `mtime` can be set: files from a package have the package's date.
 */
function describe(file: string): string {
  const { ctimeMs, size } = statSync(file);
  return `${file} ${ctimeMs} ${size}`;
}

function readCode(path: string): CompiledCode {
  try {
    // Compiled code runs without being read. If the file belongs to another user, it could be theirs, so it
    // isn't used.
    if (process.getuid && statSync(path).uid !== process.getuid()) return new Map();
    const file = readFileSync(path);
    const code = file.subarray(DIGEST_BYTES);
    // Node doesn't check the code either, and a single wrong bit would make every start fail.
    return digest(code).equals(file.subarray(0, DIGEST_BYTES)) ? deserialize(code) : new Map();
  } catch {
    // At the first start there is no compiled code.
    return new Map();
  }
}

/** This only has to detect damage, not attacks, so the fastest digest is used. */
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
