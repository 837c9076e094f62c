import { requireLocalProfileId, requireLocalRecord } from '../local/checks';
import { normalizeLocalFilePath } from '../local/path';

/** What a page names to look into a file. */
export function parseOpenRequest(value: unknown): { path: string; requestId: string } {
  const { path, requestId } = requireLocalRecord(value, ['path', 'requestId'], 'LOCAL_REQUEST_INVALID');
  return {
    path: normalizeLocalFilePath(path, process.platform),
    requestId: requireLocalProfileId(requestId),
  };
}
