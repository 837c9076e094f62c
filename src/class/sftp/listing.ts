import { say } from '../../common/say';
import type { PackedList } from '../../types/packed_list';
import type { RemoteEntry } from '../../types/remote_file';
import type { OnServer } from '../server/open_server';
import { copiesIn } from '../storage/files_beside';
import { requirePath } from './remote_path';

export async function listDirectory(onServer: OnServer, location: string): Promise<PackedList<RemoteEntry>> {
  requirePath(location, say('PATH_MISSING'));
  return onServer((files, { place }) => files.list(location, copiesIn(place, location)));
}
