/*
 * Plays several runs of the program against one stored list, to see what `tidyUp` does with files
 * that were left. Each start loads the modules anew, so the entries in memory are gone while those
 * written under the same `userData` remain. An array of names stands in for the folder, and shows
 * what was removed, renamed or left alone.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import type { FileBeside } from '../../types/file_beside';
import { serverPlace } from '../place';
import type { PlaceAccess } from './files_beside';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

/** Loads the module anew, as the next start of the program does. */
async function startAnew() {
  // The list is held once per module, so without this the next import would give the same run,
  // with its files still in hand.
  vi.resetModules();
  const { common } = await import('../../common/common');
  Object.assign(common, { shell: { facts: { userData: handles.userData } }, mainWindow: null });
  return import('./files_beside');
}

/** A folder that knows names alone. */
class Names implements PlaceAccess {
  constructor(readonly all: string[]) {}
  exists = async (path: string) => this.all.includes(path);
  /**
   * Counts on the path being there, which `tidy` asks first: an index of -1 would remove the last
   * name.
   */
  remove = async (path: string) => void this.all.splice(this.all.indexOf(path), 1);
  rename = async (path: string, newPath: string) => void this.all.splice(this.all.indexOf(path), 1, newPath);
  finish = async ({ path }: { path: string }) => {
    await this.remove(path);
    return true;
  };
}

test('whatever a run has left is taken care of by the next one, with the bytes of its name', async () => {
  const first = await startAnew();
  const [place, other] = ['one', 'other'].map((host) => serverPlace('ssh', '', host, 22, 'me')) as [
    string,
    string,
  ];
  const files: FileBeside[] = [
    { kind: 'copy', path: 'half \udcff' },
    { kind: 'copy', path: 'gone' },
    { kind: 'original', path: 'aside', name: 'theirs' },
    { kind: 'original', path: 'second', name: 'taken' },
    { kind: 'content', path: 'new', into: 'old', size: 1 },
  ];
  // The handles aren't disposed of, so the entries stay held until the run ends, as after a kill.
  for (const file of files) first.noteBeside(place, file);
  first.noteBeside(other, { kind: 'copy', path: 'taken' });
  const names = new Names(['half \udcff', 'aside', 'second', 'taken', 'new', 'old']);
  // Nothing is tidied up while the files are still in somebody's hands.
  await first.tidyUp(place, names);
  expect(names.all).toHaveLength(6);

  const next = await startAnew();
  await next.tidyUp(place, names);
  // A rename keeps its position, so "theirs" stands where "aside" was. "second" stays because
  // "taken" exists, and "taken" itself is noted only as a copy of the other place.
  expect(names.all).toEqual(['theirs', 'second', 'taken', 'old']);
});

test('an original whose name is taken stays, and is shown until somebody has read of it', async () => {
  const first = await startAnew();
  const place = serverPlace('ssh', '', 'server', 22, 'me');
  first.noteBeside(place, { kind: 'original', path: 'aside', name: 'taken' });
  const names = new Names(['aside', 'taken']);
  // What is shown is known only in memory, so each start has to tidy up and find the conflict
  // again.
  for (const _start of [1, 2]) {
    const { tidyUp, keptFiles } = await startAnew();
    await tidyUp(place, names);
    expect(keptFiles()).toMatchObject([{ path: 'aside', name: 'taken', server: 'server' }]);
  }
  const { tidyUp, keptFiles, dismissKeptFiles } = await startAnew();
  await tidyUp(place, names);
  dismissKeptFiles(keptFiles().map(({ id }) => id));
  expect(keptFiles()).toEqual([]);
  // Dismissing drops the entry but not the file, so tidying again neither shows nor touches it.
  await tidyUp(place, names);
  expect([keptFiles(), names.all]).toEqual([[], ['aside', 'taken']]);
});

test('an original that is set aside only after its line was lost gets its name back', async () => {
  const { noteBeside, tidyUp } = await startAnew();
  const place = serverPlace('ssh', '', 'server', 22, 'me');
  noteBeside(place, { kind: 'original', path: 'aside', name: 'theirs' })[Symbol.dispose]();
  const names = new Names(['theirs']);
  // "aside" isn't there yet, but the file was left less than a minute ago, so the entry is kept
  // for later.
  await tidyUp(place, names);
  // The late rename arrives, and the next round finds "aside" with its old name free.
  await names.rename('theirs', 'aside');
  await tidyUp(place, names);
  expect(names.all).toEqual(['theirs']);
});
