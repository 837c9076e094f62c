/**
 * Runs in this process, so that the tests can act at the bad moments at which somebody else may be at work.
 */
import {
  appendFileSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PosixFolder } from '../posix/folder';
import { Ledger } from './ledger';
import { NodePutter } from './put_node';
import { versionOf, Workplace } from './transfer_folder';

/** Long enough to be copied in two pieces. */
const TEXT = 'line\n'.repeat(80_000);

const home = process.cwd();
let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-put-'));
  for (const name of ['from', 'to']) mkdirSync(join(folder, name));
  writeFileSync(at('from/log'), TEXT);
});
afterEach(() => {
  // Goes back first, so that the process doesn't stand in the folder that is deleted next.
  process.chdir(home);
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);

/** Each function is called once, when the helper has come so far. */
interface Moments {
  firstPiece?: () => void;
  inPlace?: () => void;
  /** The original has lost its name, and is about to be removed. */
  aside?: () => void;
}

async function put(operation: 'copy' | 'move', moments: Moments) {
  const info = lstatSync(at('from/log'), { bigint: true });
  const found = { info, version: versionOf(info) };
  const node = { itemId: '1', path: at('from/log'), found, errorCode: null, children: [] };
  const canceled = new AbortController().signal;
  // With `isDue` false and a signal that never aborts, the real `breathe` neither sends news nor
  // fails, so only the moments disturb the work.
  const ledger = new Ledger({ isDue: false, canceled, tell: async () => undefined });
  // Only the first call is replaced; later ones reach the real method. The same holds for `sync`
  // and `rename` below.
  vi.spyOn(ledger, 'breathe').mockImplementationOnce(async () => moments.firstPiece?.());
  using from = new Workplace(PosixFolder.reach, at('from'), 'reading', ledger.beside);
  using to = new Workplace(PosixFolder.reach, at('to'), 'reading', ledger.beside);
  vi.spyOn(to.folder, 'sync').mockImplementationOnce(() => moments.inPlace?.());
  const { rename } = from.folder;
  vi.spyOn(from.folder, 'rename').mockImplementationOnce((...names) => {
    // The real rename comes first, so that the name `log` is free again when `aside` runs.
    rename.apply(from.folder, names);
    moments.aside?.();
  });
  const destination = { name: 'log', existing: null, decision: null };
  await new NodePutter(PosixFolder.reach, operation, ledger).putFile({ node, from, to, destination }, null);
}

// A copy takes the first 400,000 bytes, so it may grow as long as these stay the same; a move may
// not, as it would delete what wasn't copied. Cut to 300,000 bytes, the file ends within the
// second piece: that read starts at 262,144 and gets 37,856 bytes, and the next one gets none,
// which counts as a change.
test.each<[what: string, operation: 'copy' | 'move', isCopied: boolean, change: (path: string) => void]>([
  ['grows', 'copy', true, (path) => appendFileSync(path, 'more')],
  ['grows', 'move', false, (path) => appendFileSync(path, 'more')],
  ['is rewritten', 'copy', false, (path) => writeFileSync(path, TEXT.toUpperCase())],
  ['is rewritten and longer', 'copy', false, (path) => writeFileSync(path, `${TEXT.toUpperCase()}more`)],
  ['becomes shorter', 'copy', false, (path) => truncateSync(path, 300_000)],
  [
    'makes room for another one',
    'copy',
    false,
    (path) => {
      // The text is the same, but the file is another one: both exist at once, so their inode
      // numbers differ, and that alone must stop the copy.
      writeFileSync(`${path}.next`, TEXT);
      renameSync(`${path}.next`, path);
    },
  ],
])('a file that %s meanwhile: %s goes well: %s', async (_, operation, isCopied, change) => {
  const putting = put(operation, { firstPiece: () => change(at('from/log')) });
  if (isCopied) await putting;
  else await expect(putting).rejects.toThrow('LOCAL_FILE_CHANGED');
  const copied = isCopied ? { log: TEXT } : {};
  // Lists all that lies in the target, so a half-done copy that is left behind after a failure
  // breaks the test too.
  const found = readdirSync(at('to')).map((name) => [name, readFileSync(at(`to/${name}`), 'utf8')]);
  expect(Object.fromEntries(found)).toEqual(copied);
  expect(readdirSync(at('from'))).toEqual(['log']);
});

test('what is moved stays when its copy has gone meanwhile, were it at the last moment', async () => {
  const removeCopy = () => rmSync(at('to/log'));
  // The copy vanishes once while the original still has its name, and once after it has lost it.
  // Both times the original must be found under its old name.
  for (const moments of [{ inPlace: removeCopy }, { aside: removeCopy }]) {
    await expect(put('move', moments)).rejects.toThrow('ENOENT');
    expect(readFileSync(at('from/log'), 'utf8')).toBe(TEXT);
  }
  // Now the old name is taken as well, so the original can't go back there without destroying the
  // other file.
  const takeName = () => {
    removeCopy();
    writeFileSync(at('from/log'), 'theirs');
  };
  await expect(put('move', { aside: takeName })).rejects.toThrow('ENOENT');
  // Searches all folders below, because the test only asks that both texts survive, not where the
  // original ends up.
  const texts = readdirSync(at('from'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  expect(texts.sort()).toEqual([TEXT, 'theirs']);
  rmSync(at('from'), { recursive: true });
  mkdirSync(at('from'));
  writeFileSync(at('from/log'), TEXT);
  // The same move without a disturbance goes through, which shows that the failures above came
  // from the moments.
  await put('move', {});
  expect([readdirSync(at('from')), readFileSync(at('to/log'), 'utf8')]).toEqual([[], TEXT]);
});
