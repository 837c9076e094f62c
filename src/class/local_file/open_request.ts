import { requireUuid } from '../local/checks';
import { normalizeLocalFilePath } from '../local/path';
import { requireFields } from '../local/requests';

/** What a page names to look into a file. */
export function parseOpenRequest(value: unknown): { path: string; requestId: string } {
  const { path, requestId } = requireFields(value, ['path', 'requestId']);
  return {
    path: normalizeLocalFilePath(path, process.platform),
    requestId: requireUuid(requestId),
  };
}
