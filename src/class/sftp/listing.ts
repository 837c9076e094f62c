import type { PackedList } from '../../types/packed_list';
import type { RemoteEntry } from '../../types/remote_file';
import { requirePath } from './remote_path';
import { inSession } from './sessions';

export async function listDirectory(termId: string, location: string): Promise<PackedList<RemoteEntry>> {
  requirePath(location, '路径不能为空');
  return inSession(termId, (files) => files.list(location));
}
