/*
 * Loads small modules through the replaced `_compile`, saves their compiled code and loads them
 * again, with the text changed or the kept file damaged in between. The prototype is shared by the
 * whole process, so the original method is put back after the test.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import Module, { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { keepCompiledCode, saveCompiledCode } from './compiled_code';

const require = createRequire(import.meta.url);
const loader = Module.prototype as unknown as { _compile: unknown };
const { _compile } = loader;
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-code-'));
});
afterEach(() => {
  loader._compile = _compile;
  rmSync(folder, { recursive: true });
});

// Later versions of Node keep compiled code by themselves.
test.skipIf('enableCompileCache' in Module)(
  'what is kept compiled is never run in place of another text',
  async () => {
    const [code, file, other] = ['code', 'file.cjs', 'other.cjs'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    const start = () => {
      // Otherwise `require` would return the module already loaded, and nothing would be compiled
      // or looked up.
      delete require.cache[file];
      keepCompiledCode(code);
      return require(file);
    };
    writeFileSync(other, 'exports.word = () => "other";');
    writeFileSync(file, 'exports.word = () => require("./other.cjs").word() + 1;');
    // The call loads `other.cjs` too, so the first save holds both modules.
    expect(start().word()).toBe('other1');
    await saveCompiledCode();
    const kept = readFileSync(code);
    expect(start().word()).toBe('other1');
    await saveCompiledCode();
    // A module whose kept code was accepted isn't fresh, and without fresh modules the save writes
    // nothing.
    expect(readFileSync(code).equals(kept)).toBe(true);

    // The file keeps its length, which is all that Node itself compares.
    writeFileSync(file, 'exports.word = () => require("./other.cjs").word() + 2;');
    // The write changed `ctimeMs`, so the module's key no longer matches the kept one.
    expect(start().word()).toBe('other2');
    const damaged = Buffer.from(kept);
    // Flips one bit in the middle, beyond the 20 bytes of the digest.
    damaged.writeUInt8(kept.readUInt8(kept.length >> 1) ^ 4, kept.length >> 1);
    for (const bytes of [kept.subarray(0, 100), damaged]) {
      writeFileSync(code, bytes);
      expect(start().word()).toBe('other2');
      await saveCompiledCode();
      expect(readFileSync(code).equals(bytes)).toBe(false);
    }
  },
);
