import { expect, test } from 'vitest';
import { openHandles } from '../../../test/peers/handles';
import { newBesideName } from '../../common/beside_name';
import { PackedList, piecesOf } from '../../types/packed_list';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { noteBeside } from '../storage/files_beside';
import { listDirectory } from './listing';

test('a copy that comes while its folder is listed is no part of that', async () => {
  const handles = openHandles();
  const copy = newBesideName();
  // An entry follows the copy, so losing the rest of the list after it would show.
  const names = [...Array.from({ length: 700 }, (_, at) => `file ${at}`), copy, 'last'];
  const files = {
    async list() {
      noteBeside('there', { kind: 'copy', path: `/srv/${copy}` });
      return new PackedList(piecesOf(names.map((filename) => ({ filename }))));
    },
  };
  // `listDirectory` reads nothing but `place`, which must equal the one given to `noteBeside`.
  const server = { place: 'there' } as OpenServer;
  const { pieces } = await listDirectory((work) => work(files as unknown as RemoteFiles, server), '/srv');
  const listed = pieces.flatMap((piece) => JSON.parse(Buffer.from(piece).toString()));
  expect(listed.map(({ filename }) => filename)).toEqual(names.filter((name) => name !== copy));
  handles.close();
});
