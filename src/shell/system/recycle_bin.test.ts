/*
 * Moves real files and links to a real trash folder and then compares its text files with its
 * contents. The environment points the trash at a temporary folder, so the person's own bin stays
 * out of it. For Windows and macOS only the command is recorded, and nothing is moved.
 */
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { moveToRecycleBin } from './recycle_bin';
import type { RunTool } from './tools';

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-bin-'));
  // The trash comes to lie beside the test's items, on the same device, so the branch for the home
  // trash is taken.
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
/** The items in a recycle bin, each with its old path and its name in the bin. */
function waiting(bin: string): [origin: string, name: string][] {
  return readdirSync(join(bin, 'info')).map((info) => {
    const text = readFileSync(join(bin, 'info', info), 'utf8');
    // The whole text must match, down to the last line break, so an additional or missing line
    // fails here.
    expect(text).toMatch(/^\[Trash Info\]\nPath=.+\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/);
    return [decodeURIComponent(/^Path=(.*)$/m.exec(text)?.[1] ?? ''), basename(info, '.trashinfo')];
  });
}

test('every item can be brought back, also of the same name, with the longest one, and a link itself', async () => {
  // Both files have the same name, so the second finds its text file taken and gets a random name.
  // The percent sign and the Chinese letters must survive the encoding of the path.
  const paths = ['a', 'b'].map((name) => at(`${name}/100% 中文.txt`));
  for (const path of paths) {
    mkdirSync(join(path, '..'));
    // Each file holds its own path, which later tells the two apart under their new names.
    writeFileSync(path, path);
  }
  // 255 characters are allowed for a name, but with ".trashinfo" it has 265, so this item gets a
  // random name as well.
  const long = at('x'.repeat(255));
  symlinkSync('a', long);
  for (const path of [...paths, long]) await moveToRecycleBin(path);

  const bin = at('data/Trash');
  const found = new Map(waiting(bin));
  expect([...found.keys()].sort()).toEqual([...paths, long].sort());
  for (const path of paths)
    expect(readFileSync(join(bin, 'files', found.get(path) ?? ''), 'utf8')).toBe(path);
  expect(lstatSync(join(bin, 'files', found.get(long) ?? '')).isSymbolicLink()).toBe(true);
});

test('what can not be moved stays, and leaves no trace in the bin', async () => {
  // The trash is created inside this folder, so the rename would put the folder into itself and
  // fails. The text file that was already reserved has to go again.
  mkdirSync(at('data'));
  await expect(moveToRecycleBin(at('data'))).rejects.toThrow();
  expect(waiting(at('data/Trash'))).toEqual([]);
  await expect(moveToRecycleBin(at('gone'))).rejects.toThrow();
});

test("Windows and macOS move it by a script of the system's, which gets the path as data", async () => {
  vi.stubEnv('SystemRoot', 'C:\\Windows');
  const calls: string[][] = [];
  const run: RunTool = async (command, args) => {
    calls.push([command, ...args]);
    return '';
  };
  // Placed in the script as it stands, the quote would end a PowerShell string and the rest would
  // run as a command.
  const path = "C:\\a'; Remove-Item C:\\ -Recurse #";
  for (const platform of ['win32', 'darwin'] as const) await moveToRecycleBin(path, platform, run);
  const [windows = [], macos = []] = calls;
  expect(windows[0]).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  const script = Buffer.from(windows.at(-1) ?? '', 'base64').toString('utf16le');
  expect(Buffer.from(/^\$data = '(.*)'$/m.exec(script)?.[1] ?? '', 'base64').toString()).toBe(path);
  expect(script).not.toContain('Remove-Item');
  expect(macos.at(-1)).toBe(path);
  expect(macos.at(-2)).not.toContain('Remove-Item');
});

test.runIf(canMount())('an item of another disk stays on it', async () => {
  const disk = smallDisk();
  try {
    mkdirSync(join(disk.path, 'a'));
    writeFileSync(join(disk.path, 'a/b'), 'text');
    await moveToRecycleBin(join(disk.path, 'a/b'));
    const bin = join(disk.path, `.Trash-${process.getuid?.()}`);
    // On another volume the old path is kept relative to the top of that volume, so it is "a/b"
    // and not the full path.
    expect(waiting(bin)).toEqual([['a/b', 'b']]);

    // The write fails but leaves the file behind, with the disk full. It then serves as the item
    // for which no text file can be written.
    expect(() => writeFileSync(join(disk.path, 'full'), Buffer.alloc(64 * 1024))).toThrow('ENOSPC');
    await expect(moveToRecycleBin(join(disk.path, 'full'))).rejects.toThrow('ENOSPC');
    expect(readdirSync(disk.path)).toContain('full');
    expect(waiting(bin)).toHaveLength(1);
    // Frees the space, so that the next move can't fail for lack of it.
    rmSync(join(disk.path, 'full'));

    // Another user has put a link there, to get the files that others delete.
    rmSync(bin, { recursive: true });
    mkdirSync(at('theirs'));
    symlinkSync(at('theirs'), bin);
    await expect(moveToRecycleBin(join(disk.path, 'a'))).rejects.toThrow();
    expect(readdirSync(join(disk.path))).toContain('a');
  } finally {
    disk.end();
  }
});
