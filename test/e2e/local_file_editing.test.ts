/*
 * Drives the running program through its own page, calling window.localFile and
 * window.localTransfer there, and then checks with node:fs what has become of the files on disk.
 * One display, one home folder and one program are shared by the tests in order; the test that
 * stops the program in mid save starts another and leaves it in `program` for those that follow.
 * Run by root, the tests keep root's rights while the program is started as an unprivileged
 * account, so files meant to be its own have to be handed over with chown.
 */
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { LocalFilePreviewResult } from '../../src/types/local_file_editing';
import type { ServiceResult } from '../../src/types/service_result';
import { removeFolder } from '../remove_folder';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
let home = '';
let program: Program;
// The hook runs after the whole module has been evaluated, so it can use isRoot, NOBODY and start,
// which are declared further down.
beforeAll(async () => {
  display = await openDisplay();
  home = realpathSync(mkdtempSync(join(tmpdir(), 'kv-editing-')));
  // mkdtemp makes a folder that only its owner may enter. Without the new owner the program could
  // not get into its own home.
  if (isRoot) chownSync(home, NOBODY, NOBODY);
  program = await start();
});
afterAll(async () => {
  // The program goes first, as it draws on the display and works in the home folder.
  await program.stop();
  display.close();
  removeFolder(home);
});

/** To root nothing is refused. */
const isRoot = process.getuid?.() === 0;
const NOBODY = 65_534;
/**
 * Changing the user and group isn't enough: root's supplementary groups would still open files, so
 * they are cleared too. What follows the closing -- is the command to run.
 */
const AS_NOBODY = ['setpriv', `--reuid=${NOBODY}`, `--regid=${NOBODY}`, '--clear-groups', '--'];
/**
 * Spreading false adds nothing, so without root there is no `through` at all and the program runs
 * as the account of the tests.
 */
const start = () => startProgram({ display, home, ...(isRoot && { through: AS_NOBODY }) });

const at = (name: string) => join(home, name);
const id = () => crypto.randomUUID();

declare global {
  interface Window {
    /** The number of the last text that has been saved. */
    saved: number;
  }
}

type Service = typeof window.localFile;

/**
 * The condition is applied to each member of a union by itself: the refused form becomes never and
 * drops out, which leaves the data of the successful one.
 */
type Answered<R> = R extends { ok: true; data: infer D } ? D : never;

/** A call as the page makes it: its value, or the code that it was refused with. */
async function ask<N extends keyof Service>(
  name: N,
  ...args: Parameters<Service[N]>
): Promise<Answered<Awaited<ReturnType<Service[N]>>>> {
  // The function runs in the page and sees no variables from here, so name and arguments travel
  // together as one serialised tuple.
  const result = await program.page.evaluate(
    ([name, args]) => (window.localFile[name] as (...args: unknown[]) => unknown)(...args),
    [name, args] as const,
  );
  const answer = result as ServiceResult<unknown>;
  // The type promises data even where a code string comes back. A test that expects a refusal
  // compares the result with that string; the others take it apart as data.
  return (answer.ok ? answer.data : answer.code) as never;
}

/** A picture of noise, which no format makes small, as the browser itself writes that type. */
const paint = (type: string) =>
  program.page.evaluate(async (type) => {
    const canvas = new OffscreenCanvas(1500, 1000);
    const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D;
    const pixels = context.createImageData(1500, 1000);
    // getRandomValues refuses more than 65,536 bytes at once. The 1500 by 1000 pixels take
    // 6,000,000 bytes, so this makes 92 calls, the last for the 36,224 bytes that remain.
    for (let at = 0; at < pixels.data.length; at += 65_536)
      crypto.getRandomValues(pixels.data.subarray(at, at + 65_536) as Uint8ClampedArray<ArrayBuffer>);
    context.putImageData(pixels, 0, 0);
    const reader = new FileReader();
    reader.readAsDataURL(await canvas.convertToBlob({ type, quality: 1 }));
    // Nothing is awaited between the start of the read and this listener, so the load event can't
    // come before it.
    await new Promise((done) => reader.addEventListener('load', done));
    return String(reader.result).split(',')[1] ?? '';
  }, type);

const draw = (preview: LocalFilePreviewResult) =>
  program.page.evaluate(
    async (url) => {
      const picture = new Image();
      picture.src = url;
      // decode rejects for a picture that can't be decoded, so a broken preview fails here and
      // sizes are read only from a finished one.
      await picture.decode();
      return [picture.naturalWidth, picture.naturalHeight];
    },
    'resourceUrl' in preview ? preview.resourceUrl : '',
  );

/**
 * convertToBlob falls back to PNG for a type that the browser can't write, so paint can't supply a
 * GIF. The test expects 1 by 1 for this one.
 */
const GIF = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

test('pictures of each kind are drawn in the window', async () => {
  for (const type of ['png', 'jpeg', 'webp', 'gif']) {
    const path = at(`picture.${type}`);
    writeFileSync(path, Buffer.from(type === 'gif' ? GIF : await paint(`image/${type}`), 'base64'));
    const preview = await ask('preview', { path, requestId: id() });
    expect(await draw(preview)).toEqual(type === 'gif' ? [1, 1] : [1500, 1000]);
  }
});
/** The file belongs to the account that the program runs as. */
function write(name: string, content: string): string {
  writeFileSync(at(name), content);
  if (isRoot) chownSync(at(name), NOBODY, NOBODY);
  return at(name);
}

test.each<[where: string, owner: number]>([
  ['', NOBODY],
  // It can't be replaced by a new one, which would be ours.
  ...(isRoot ? [[" in somebody else's file", 1] as [string, number]] : []),
])(
  'a program that is killed while it saves%s leaves a whole text, and none older than it has said',
  async (_, owner) => {
    const path = write(`notes ${owner}.txt`, '0\n'.repeat(200_000));
    if (isRoot) chownSync(path, owner, owner);
    // Anyone may write, so the program can save into the file of owner 1 as well.
    chmodSync(path, 0o666);
    for (let round = 1; round <= 3; round++) {
      const { documentId, version } = await ask('readText', { path, requestId: id() });
      await program.page.evaluate(
        ([documentId, version, first]) => {
          // Each round counts from its own thousand: round 2 starts at 2000 and saves 2001 first,
          // so a text left over from round 1 would be too low for the last check.
          window.saved = first;
          const save = async (number: number, version: string): Promise<void> => {
            const text = `${number}\n`.repeat(200_000);
            const request = { documentId, version, text, revision: number, requestId: crypto.randomUUID() };
            const answer = await window.localFile.saveText(request);
            if (!answer.ok) throw new Error(answer.error);
            // Set only after the answer. The disk may therefore be ahead of this number when the
            // program ends, but must not be behind it.
            window.saved = number;
            return save(number + 1, answer.data.version);
          };
          // The chain of saves has no end of its own, so it isn't awaited; evaluate returns while
          // it goes on. Each save passes the version that the one before it was answered with.
          void save(first + 1, version);
        },
        [documentId, version, round * 1000] as const,
      );
      const lastSaved = () => program.page.evaluate(() => window.saved);
      await expect.poll(lastSaved).toBeGreaterThan(round * 1000);
      // Into the middle of some later save.
      await wait(100 * round);
      const saved = await lastSaved();
      await program.stop();
      const read = () => readFileSync(path, 'utf8').split('\n');
      // 200,000 equal lines split into 200,001 parts with an empty one at the end, hence two
      // distinct values. A mix of 1004 and 1005 would give three, and a text cut short fewer
      // parts.
      const isWhole = () => new Set(read()).size === 2 && read().length === 200_001;

      // A file that can be replaced has to be whole at any moment. One that is written in place
      // may be torn here, and is only held to this after the program has started again.
      if (owner === NOBODY) expect(isWhole()).toBe(true);
      program = await start();
      // Polled, as the working files of the interrupted save may still be there when start
      // returns.
      await expect.poll(() => readdirSync(home).filter((name) => name.startsWith('.kv-'))).toEqual([]);
      expect(isWhole()).toBe(true);
      expect(Number(read()[0])).toBeGreaterThanOrEqual(saved);
    }
    // The owner would have changed if a new file had taken the place of the old one.
    expect(statSync(path).uid).toBe(isRoot ? owner : process.getuid?.());
  },
);

test.runIf(isRoot)("another person's files are shown, and stay as they are", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-theirs-'));
  // Others may now enter and read the folder, but not write to it; mkdtemp alone would have shut
  // them out.
  chmodSync(folder, 0o755);
  const path = join(folder, 'notes.txt');
  writeFileSync(path, 'theirs');
  const document = await ask('readText', { path, requestId: id() });
  expect(document).toMatchObject({ text: 'theirs', readOnly: true });
  const { documentId, version } = document;
  const text = { documentId, version, text: 'mine', revision: 1, requestId: id() };
  expect(await ask('saveText', text)).toBe('LOCAL_FILE_READ_ONLY');

  const denied = 'LOCAL_FILE_PERMISSION_DENIED';
  const context = await ask('getMutationContext', path);
  const change = { requestId: id(), path, version: context.version };
  expect(await ask('rename', { ...change, name: 'mine' })).toBe(denied);
  // The identifier in `change` has been used by the rename, so a fresh one overrides it.
  expect(await ask('updateAttributes', { ...change, requestId: id(), attributes: { mode: 0o666 } })).toBe(
    denied,
  );
  const place = { requestId: id(), parentPath: folder, name: 'mine', kind: 'file' } as const;
  expect(await ask('create', place)).toBe(denied);
  for (const mode of ['trash', 'permanent'] as const) {
    const { confirmationId } = await ask('prepareDelete', { paths: [path], mode });
    const { results } = await ask('delete', { requestId: id(), confirmationId });
    // The call as a whole succeeds; the refusal is reported for the single path.
    expect(results).toEqual([{ path, ok: false, code: denied }]);
  }
  expect([readdirSync(folder), readFileSync(path, 'utf8')]).toEqual([['notes.txt'], 'theirs']);
  rmSync(folder, { recursive: true });
});

test('a deleted file waits in the bin of the desktop', async () => {
  const path = write('old.txt', 'old');
  const { confirmationId } = await ask('prepareDelete', { paths: [path], mode: 'trash' });
  const { results } = await ask('delete', { requestId: id(), confirmationId });
  expect(results).toEqual([{ path, ok: true }]);
  // The home trash of the freedesktop specification, beneath the home that the program was given.
  expect(readFileSync(at('.local/share/Trash/files/old.txt'), 'utf8')).toBe('old');
});

/** Copies into the folder that holds it already; gives the state that the copy has ended in. */
const copyBeside = (path: string) =>
  program.page.evaluate(async (path) => {
    const { writeClipboard, pasteClipboard, get } = window.localTransfer;
    const entry = await writeClipboard({ operation: 'copy', paths: [path] });
    if (!entry.ok) return entry.code;
    const { token } = entry.data;
    const targetPath = path.slice(0, path.lastIndexOf('/'));
    const requestId = crypto.randomUUID();
    let task = await pasteClipboard({ requestId, token, targetPath, conflictPolicy: 'keep-both' });
    // Asks every 50 ms until the task has left both states. A refused call ends the loop as well,
    // and its code is returned in place of a state.
    while (task.ok && ['queued', 'running'].includes(task.data.state)) {
      await new Promise((next) => setTimeout(next, 50));
      task = await get({ taskId: task.data.taskId, attempt: task.data.attempt });
    }
    return task.ok ? task.data.state : task.code;
  }, path);

test('files whose names are no UTF-8 are edited, copied, renamed and deleted like all others', async () => {
  // Latin-1 gives one byte for each character, so \xe9 becomes the lone byte E9, which is no valid
  // UTF-8. A string path would be encoded by Node as two bytes and name another file.
  const bytes = (name: string) => Buffer.from(at(name), 'latin1');
  const inFolder = () => readdirSync(bytes('alt\xe9'), 'latin1').sort();
  mkdirSync(bytes('alt\xe9'));
  // The last two look alike.
  for (const name of ['a', 'caf\xe8', 'caf\xe9']) writeFileSync(bytes(`alt\xe9/${name}`), name);
  if (isRoot)
    for (const name of ['', '/a', '/caf\xe8', '/caf\xe9']) chownSync(bytes(`alt\xe9${name}`), NOBODY, NOBODY);

  const list = async (path: string) => (await ask('list', { path, requestId: id(), filter: '' })).entries;
  // From here on the program gets only paths that its own lists have returned, never one that is
  // built here.
  const folder = (await list(home)).find(({ name }) => name.startsWith('alt'))?.path ?? '';
  const [text = '', ...others] = (await list(folder)).map(({ path }) => path).sort();
  const { documentId, version } = await ask('readText', { path: text, requestId: id() });
  await ask('saveText', { documentId, version, text: 'new', revision: 1, requestId: id() });
  expect(readFileSync(bytes('alt\xe9/a'), 'utf8')).toBe('new');

  expect(await copyBeside(folder)).toBe('completed');
  expect(readdirSync(bytes('alt\xe9 (1)'), 'latin1').sort()).toEqual(inFolder());

  // Which of the two is binned and which renamed doesn't matter: either way 'a' and 'cafe' remain.
  const [binned = '', renamed = ''] = others;
  const context = await ask('getMutationContext', renamed);
  await ask('rename', { requestId: id(), path: renamed, version: context.version, name: 'cafe' });
  const remove = async (path: string, mode: 'trash' | 'permanent') => {
    const { confirmationId } = await ask('prepareDelete', { paths: [path], mode });
    return (await ask('delete', { requestId: id(), confirmationId })).results;
  };
  expect(await remove(binned, 'trash')).toEqual([{ path: binned, ok: true }]);
  expect(inFolder()).toEqual(['a', 'cafe']);
  expect(await remove(folder, 'permanent')).toEqual([{ path: folder, ok: true }]);
  expect(readdirSync(home, 'latin1').filter((name) => name.startsWith('alt'))).toEqual(['alt\xe9 (1)']);
});
