import { requireUuid } from '../../local/checks';
import { normalizeLocalFilePath } from '../../local/path';
import { requireFields, requireOneOf } from '../../local/requests';
import { isPlainRecord } from '../../rules/records';
import { TEXT_ENCODINGS } from '../../types/text_encoding';

/** Checks the request of a page to open a file. */
export function parseOpenRequest(value: unknown): { path: string; requestId: string } {
  const { path, requestId } = requireFields(value, ['path', 'requestId']);
  return {
    path: normalizeLocalFilePath(path, process.platform),
    requestId: requireUuid(requestId),
  };
}

/** Checks the request to open a text file, which may name an encoding. */
export function parseTextRequest(value: unknown) {
  const { encoding, ...request } = isPlainRecord(value) ? value : {};
  const chosen = encoding === undefined ? undefined : requireOneOf(encoding, TEXT_ENCODINGS);
  return { ...parseOpenRequest(request), chosen };
}
