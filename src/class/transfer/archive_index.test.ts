/*
 * Feeds lists of archive members to the index and compares its verdict: the counted files and the
 * links, or the message of the error. No archive is read, and the platform is only a parameter, so
 * the rules for Windows and macOS are tested on any machine.
 */
import { expect, test } from 'vitest';
import { ArchiveIndex } from './archive_index';

type Entry = [type: string, path: string, linkpath?: string];
const TOP: Entry = ['Directory', 'folder/'];

/**
 * Both steps are inside the try, since some faults show in add, such as a name given twice, and
 * others only in finish, such as a missing parent folder.
 */
function judge(entries: Entry[], platform = 'linux', localNames = true) {
  const index = new ArchiveIndex({ filename: 'folder', localNames, platform });
  try {
    for (const [type, path, linkpath] of entries) index.add({ type, path, linkpath });
    const { files, links } = index.finish();
    return { files, links: links.map(({ path, target }) => `${path} > ${target}`) };
  } catch (error) {
    return (error as Error).message;
  }
}

// Cases without a platform are judged as on Linux, where names must match exactly.
test.each<[string, Entry[], string?]>([
  ['nothing at the top', [['File', 'folder/file']]],
  ['another name at the top', [TOP, ['File', 'other/file']]],
  ['a name twice', [TOP, ['File', 'folder/file'], ['File', 'folder/file']]],
  ['a way up', [TOP, ['File', 'folder/../file']]],
  ['a device', [TOP, ['CharacterDevice', 'folder/null']]],
  ['a file below a link', [TOP, ['SymbolicLink', 'folder/link', '.'], ['File', 'folder/link/file']]],
  ['a file in a folder that is not there', [TOP, ['File', 'folder/sub/file']]],
  ['a second name of a file outside', [TOP, ['Link', 'folder/link', '../outside']]],
  ['a name that Windows takes for a device', [TOP, ['File', 'folder/NUL.txt']], 'win32'],
  ['a stream of another file', [TOP, ['File', 'folder/a:b']], 'win32'],
  ['one name on Windows', [TOP, ['File', 'folder/A'], ['File', 'folder/a']], 'win32'],
  [
    'one name on macOS, in capitals',
    [TOP, ['Directory', 'folder/UP/'], ['SymbolicLink', 'folder/up', '.']],
    'darwin',
  ],
  [
    'one name on macOS, written in another way',
    [TOP, ['File', 'folder/caf\u00e9'], ['SymbolicLink', 'folder/cafe\u0301', '.']],
    'darwin',
  ],
])('no archive is unpacked with %s', (_, entries, platform) => {
  expect(judge(entries, platform)).toBe('SFTP_TRANSFER_ARCHIVE_UNSAFE');
});

test('links pass with their texts as they are, wherever they lead', () => {
  const entries: Entry[] = [
    TOP,
    ['File', 'folder/File'],
    ['Directory', 'folder/sub/'],
    ['SymbolicLink', 'folder/sub/link', '../File'],
    ['Link', 'folder/copy', 'folder/File'],
    ['SymbolicLink', 'folder/A', '.'],
    ['SymbolicLink', 'folder/B', '/outside'],
  ];
  const links = [
    'folder/sub/link > ../File',
    'folder/copy > folder/File',
    'folder/A > .',
    'folder/B > /outside',
  ];
  // The second name counts as a link and not as a file, so files is 1. Links come in the order in
  // which they were added.
  expect(judge(entries, 'darwin')).toEqual({ files: 1, links });
  // A server can hold what this machine can't.
  expect(judge([TOP, ['File', 'folder/A:b'], ['File', 'folder/a:b']], 'win32', false)).toMatchObject({
    files: 2,
  });
});

test('the names of an archive can not fill the memory', () => {
  // Each path stays below the limit of 8192 characters, so only the sum can fail. A member counts
  // for about 32,300 bytes, four for each character and 256 more; 2200 of them make some 71
  // million, above the 67,108,864 allowed.
  const long = 'x'.repeat(8000);
  const entries = Array.from({ length: 2200 }, (_, at): Entry => ['File', `folder/${at}${long}`]);
  expect(judge([TOP, ...entries], 'linux', false)).toBe('SFTP_TRANSFER_LIMIT');
});
