/*
 * Reads pages of files and searches through the worker, and shapes the answers for the model. Both
 * go through `look`, which compares the path and version found with those in the call, so an
 * answer about another state of the file is refused. Page bytes then go to `showPage`, and the
 * lines of matches to `previewOf`, before anything is returned.
 */
import { olderEncodings } from '../../../../../common/older_text';
import { languageInForce } from '../../../../../common/say';
import { isPlainRecord } from '../../../../../rules/records';
import type { AgentToolResult } from '../../../../../types/agent_tool_result';
import { LocalAgentContextError } from '../../../policy/local_errors';
import { validateEncoding } from '../../../resources/file_input';
import { type ByteRange, readPageWith } from '../../../resources/file_text';
import { likeliestFirst, patternHint, tellNotSearched } from '../../../resources/searched_files';
import { requireInteger } from '../../calls/request';
import { previewOf, showPage } from '../../files/shown_text';
import type { GuestFileCall } from './call';
import { malformed } from './file_worker';

type Facts = Record<string, unknown>;

const MAX_FILE_BYTES = 2 ** 40;
const MAX_PAGE_BYTES = 65_536;

/** What the worker finds. Fails when that is no longer what was approved. */
export async function look(call: GuestFileCall, signal: AbortSignal, more = {}): Promise<Facts> {
  // `more` is spread last, so the offset and limit of a single read replace the approved ones.
  const found = await call.worker.look({ ...call.approved, ...more }, signal);
  if (found.path !== call.path || found.version !== call.version)
    throw new LocalAgentContextError('LOCAL_AGENT_FILE_CONFLICT');
  return found;
}

export async function readPage(call: GuestFileCall, signal: AbortSignal): Promise<AgentToolResult> {
  const offset = requireInteger(call.approved.offset, 0, MAX_FILE_BYTES);
  const limit = requireInteger(call.approved.limit, 1, MAX_PAGE_BYTES);
  // `read` returns only bytes, so the file's size leaves it through this variable, set anew with
  // each read.
  let sizeBytes = 0;
  const read = async (range: ByteRange) => {
    const found = await look(call, signal, { offset: range.offset, limit: range.length });
    sizeBytes = requireInteger(found.sizeBytes, 0, MAX_FILE_BYTES);
    const part = Buffer.from(String(found.bytesBase64), 'base64');
    // `Buffer.from` skips characters that aren't base64 instead of failing. Encoding the bytes
    // again and comparing reveals a damaged or missing text.
    if (part.toString('base64') !== found.bytesBase64) throw malformed();
    return part;
  };
  const { ahead, page: bytes } = await readPageWith(read, { offset, limit });
  if (bytes.length > limit) throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const { path, version } = call;
  const readIn = validateEncoding(call.approved.encoding);
  return { ok: true, data: showPage({ path, version, ahead, bytes, offset, limit, sizeBytes, readIn }) };
}

export async function search(call: GuestFileCall, signal: AbortSignal): Promise<AgentToolResult> {
  // There are no file bytes here to judge by, so the older encodings are chosen with an empty
  // buffer and the language in force.
  const encodings = ['utf-8', ...olderEncodings(Buffer.alloc(0), languageInForce())];
  const { notSearched, linked, ...found } = await look(call, signal, { encodings });
  const lists = [found.matches, found.failures, notSearched, linked];
  // `matches` is tested separately because `lists.every` doesn't narrow its type for the code
  // below.
  if (!Array.isArray(found.matches) || !lists.every(Array.isArray)) throw malformed();
  const matches = found.matches.flatMap((match: unknown) => {
    if (!isPlainRecord(match)) throw malformed();
    const { heading, preview: line, ...place } = match;
    // A match without a line of text is kept, with `null` as its preview, unlike one for which
    // `previewOf` returns `undefined`.
    if (typeof line !== 'string') return { ...place, preview: null };
    const preview = previewOf(line, String(found.query), { heading: `${heading}\n` });
    // The empty array makes `flatMap` drop the match. If the worker reports 3 matches and
    // `truncated: true`, and one is dropped here, 2 are returned and `truncated` becomes false.
    return preview === undefined ? [] : { ...place, preview };
  });
  // A search that ended with lines that are left out would tell that there are some.
  const truncated = found.truncated === true && matches.length === found.matches.length;
  const plain = patternHint(String(found.query), matches.length > 0);
  const passedOver = tellNotSearched(likeliestFirst(notSearched as string[], linked as string[]));
  // `matches` and `truncated` must follow `found`, or the worker's raw lines would replace the
  // previews.
  const data = { ...found, matches, truncated, ...passedOver, ...plain };
  // A partial search counts as failed, yet its matches are still passed on with the error.
  return found.partial ? { ok: false, error: 'LOCAL_AGENT_DIRECTORY_INVALID', data } : { ok: true, data };
}
