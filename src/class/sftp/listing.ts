import { say } from '../../common/say';
import { PackedList, piecesOf } from '../../types/packed_list';
import type { RemoteEntry } from '../../types/remote_file';
import { fileRefusal, requirePath } from '../remote_path';
import type { OnServer } from '../server/open_server';
import { isRefused } from '../server/remote_files';
import { copiesIn } from '../storage/files_beside';

export async function listDirectory(onServer: OnServer, location: string): Promise<PackedList<RemoteEntry>> {
  requirePath(location, say('PATH_MISSING'));
  return onServer(async (files, { place }) => {
    const before = copiesIn(place, location);
    const list = await files.list(location, before).catch(async (error) => {
      // Many servers say that there is no such folder, also when the path is that of a file.
      const there = isRefused(error) ? await files.find(location).catch(() => null) : null;
      throw there?.isFile() ? fileRefusal(location) : error;
    });
    // While many files arrive, new temporary copies may have come since the list was asked for.
    const late = copiesIn(place, location).filter((name) => !before.includes(name));
    return without(list, late);
  });
}

/** Leaves out some names. Only the pieces of the list that contain one of them are unpacked. */
function without(list: PackedList<RemoteEntry>, names: string[]): PackedList<RemoteEntry> {
  if (names.length === 0) return list;
  const pieces = list.pieces.flatMap((piece) => {
    const text = Buffer.from(piece);
    if (!names.some((name) => text.includes(name))) return [piece];
    const entries: RemoteEntry[] = JSON.parse(text.toString());
    return piecesOf(entries.filter(({ filename }) => !names.includes(filename)));
  });
  return new PackedList(pieces);
}
