/*
 * Checks which starting places are offered and how mount points are read from a table. The device
 * state works on a plain `Map` and the drive list is passed in, so the first test gets its Windows
 * result without asking the machine for drives. The second test gives the table as text.
 */
import { expect, test } from 'vitest';
import { LocalError } from '../../local/local_error';
import { mountPointsIn } from '../../local/mount_points';
import { LocalFileDeviceState } from './device_state';
import { type LocationSources, readLocations } from './locations';

const { signal } = new AbortController();
const values = new Map<string, unknown>();
const document = { get: (key: string) => values.get(key) as never, set: values.set.bind(values) };

test('on Windows drives and the shares that the person has been to are offered, each once', async () => {
  const state = new LocalFileDeviceState(document, 'win32');
  // The two spellings of `server` must give one share, in the favorite's spelling since favorites
  // are read first. `D:\data` isn't a share, so by itself it adds no root.
  state.addFavorite('\\\\server\\share\\folder');
  state.remember('\\\\SERVER\\share\\other');
  state.remember('D:\\data');
  const sources = { platform: 'win32', home: 'C:\\Users\\me', state, signal } as const;
  const find = async (readDrives: LocationSources['readDrives']) => {
    const { roots, warnings } = await readLocations({ ...sources, readDrives });
    return { roots: roots.map(({ kind, path }) => `${kind} ${path}`), warnings };
  };
  const share = 'unc \\\\server\\share\\';
  const failing = () => Promise.reject(new LocalError('LOCAL_OPERATION_TIMEOUT'));
  expect(await find(failing)).toEqual({
    roots: ['home C:\\Users\\me', share],
    warnings: [{ path: null, code: 'LOCAL_OPERATION_TIMEOUT' }],
  });
  expect(await find(async () => ['C:\\', 'D:\\'])).toEqual({
    roots: ['home C:\\Users\\me', 'drive C:\\', 'drive D:\\', share],
    warnings: [],
  });
});

test('a mounted disk keeps the blanks in its name', () => {
  // `\040` is octal for 32, a blank. The empty line has no fifth field and yields nothing.
  const table =
    '36 35 98:0 / /media/my\\040disk rw - ext4 /dev/sda1 rw\n\n37 35 0:5 / /proc rw - proc proc rw\n';
  expect([...mountPointsIn(table)]).toEqual(['/media/my disk', '/proc']);
});
