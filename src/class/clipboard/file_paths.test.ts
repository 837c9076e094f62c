/*
 * Runs clipboard contents through `parseClipboardFilePaths` and compares the paths that come out.
 * A table of cases pairs a platform and a format with raw data, and two helpers build the data
 * that is awkward to write by hand. The parser gets the platform as an argument, so the cases
 * don't depend on the system that runs them.
 */
import { expect, test } from 'vitest';
import { parseClipboardFilePaths } from './file_paths';

function dropFiles(names: string[], wide: boolean): Buffer {
  const header = Buffer.alloc(20);
  // The names start at byte 20, right after the header. An offset below 20 would make the parser
  // decode the whole buffer, header included, as UTF-16.
  header.writeUInt32LE(20, 0);
  header.writeUInt32LE(wide ? 1 : 0, 16);
  return Buffer.concat([header, Buffer.from(`${names.join('\0')}\0\0`, wide ? 'utf16le' : 'latin1')]);
}

const plist = (content: string) =>
  `<?xml version="1.0"?><plist version="1.0"><array>${content}</array></plist>`;

test('only lists of files give paths, in the words of their platform', () => {
  // An empty list means that the platform doesn't read the format or that the content was refused.
  // On Windows, `c:/B` and `C:\b` both get the key `c:\b`, so only the first spelling stays.
  const cases: [platform: string, format: string, data: Buffer | string, paths: string[]][] = [
    ['linux', 'x-special/gnome-copied-files', 'copy\nfile:///a%20b\nfile:///%E6%96%87', ['/a b', '/文']],
    ['linux', 'x-special/gnome-copied-files', 'file:///no-action', []],
    [
      'linux',
      'text/uri-list;charset=utf-8',
      Buffer.from('# note\r\nfile:///a\r\nfile://localhost/b\r\n'),
      ['/a', '/b'],
    ],
    [
      'linux',
      'text/uri-list',
      'file://other/a\nhttp://x/\nfile:///a?b\nfile:///a#b\nfile:///%f\nfile:///a\nfile:///a',
      ['/a'],
    ],
    // File names from older systems may not be valid UTF-8.
    ['linux', 'text/uri-list', 'file:///%d6%d0', ['/\udcd6\udcd0']],
    ['linux', 'text/plain', '/etc/passwd', []],
    ['freebsd', 'text/uri-list', 'file:///a', []],
    ['win32', 'CF_HDROP', dropFiles(['C:\\文', 'C:\\b', 'c:/B'], true), ['C:\\文', 'C:\\b']],
    [
      'win32',
      'CF_HDROP',
      dropFiles(['C:\\a', 'relative', '\\\\server\\share\\x'], false),
      ['C:\\a', '\\\\server\\share\\x'],
    ],
    ['win32', 'FileNameW', Buffer.from('C:\\a\0', 'utf16le'), ['C:\\a']],
    [
      'win32',
      'text/uri-list',
      'file:///C:/upload/a%20b.txt\nfile://server/share/x\nfile:///D|/c',
      ['C:\\upload\\a b.txt', '\\\\server\\share\\x', 'D:\\c'],
    ],
    [
      'darwin',
      'NSFilenamesPboardType',
      plist('<string>/a &amp; b</string><string>/&#x6587;</string>'),
      ['/a & b', '/文'],
    ],
    ['darwin', 'NSFilenamesPboardType', '<plist><string>/a</string>', []],
    ['darwin', 'NSFilenamesPboardType', plist('<string>/&#x110000;</string>'), ['/&#x110000;']],
    ['darwin', 'public.file-url', 'file:///a', ['/a']],
  ];
  for (const [platform, format, data, paths] of cases) {
    expect(parseClipboardFilePaths([{ format, data }], platform), `${platform} ${format} ${data}`).toEqual(
      paths,
    );
  }
  // All 1200 addresses differ, so the drop to 1000 comes from the limit and not from removing
  // duplicates.
  const many = Array.from({ length: 1200 }, (_, at) => `file:///${at}`).join('\n');
  expect(parseClipboardFilePaths([{ format: 'text/uri-list', data: many }], 'linux')).toHaveLength(1000);
});
