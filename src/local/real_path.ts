import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { systemPath, textOfPath } from '../common/byte_names';
import { normalizeLocalFilePath } from './path';

/** The path that all links on the way lead to. */
export async function realPathOf(path: string): Promise<string> {
  return spelled(await realpath(systemPath(path), 'buffer'));
}

/** Does the same without waiting, for the helper, which has its process for itself. */
export function realPathSync(path: string): string {
  return spelled(realpathSync.native(systemPath(path), 'buffer'));
}

/** Windows has folders whose real path is a device, which no other call of the program would take. */
const spelled = (path: Buffer) => normalizeLocalFilePath(textOfPath(path), process.platform);
