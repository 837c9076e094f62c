/** Tools that read, search and change text files on FTP servers. */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { encodeAtOnce } from '../../storage/encoded_text';
import {
  boundedResourceOffset,
  boundedResourceRead,
  READ_IN,
  RESOURCE_READ_MAX_BYTES,
  RESOURCE_WRITE_MAX_BYTES,
  requireResourceTarget,
  validateEncoding,
  validateResourceContent,
  validateResourcePath,
} from '../resources/file_input';
import { tellingWords } from '../resources/file_text';
import { SEARCH_TIMEOUT_MS } from '../resources/ftp_search';
import { patternHint } from '../resources/searched_files';
import { changedSince, findingsOf, showFile } from './findings';
import { findHarm, holdBackHarm } from './held_back';
import { ftpTool, PATH, writablePath } from './remote_files';
import { parseFileRef, readResource } from './resource_texts';
import { lookAtFile } from './seen_files';
import { boundedInteger } from './server/arguments';
import { MAX_QUERY_CHARS, SSH_FILE_SEARCH_MAX_MATCHES } from './server/file_excerpts';
import { PATCH_OPERATIONS, patchText } from './server/file_patch';
import { CONTENT_READER } from './server/file_read';
import { refuseRedacted } from './server/file_write';
import { requireSha256, SSH_FILE_WRITE_MAX_BYTES } from './server/file_write_script';
import type { RemoteText } from './server/whole_text';
import type { AgentToolContext } from './tool';
import { withWayBack } from './way_back';

/**
 * Reads one page of a file. look and call both go through readPage, so the trial read before the
 * question uses the same checks, target and range as the real one.
 */
export const ftpReadTool = ftpTool({
  ...CONTENT_READER,
  name: 'ftp_read',
  description: `读取 FTP 文本文件，每次最多 ${RESOURCE_READ_MAX_BYTES} 字节；用 offset=nextOffset 继续读取`,
  properties: {
    path: PATH,
    offset: { type: 'integer', minimum: 0 },
    limit: { type: 'integer', minimum: 1, maximum: RESOURCE_READ_MAX_BYTES },
    encoding: READ_IN,
  },
  required: ['path'],
  timeoutMs: 60_000,
  capability: 'file.read',
  async look(context, args) {
    // Only the attempt tells whether this login may read the file.
    await readPage(context, args);
    // The page just read is dropped. The trial counts only by throwing or not, and there is
    // nothing to put on the card.
    return undefined;
  },
  call: (context, _ref, args) => readPage(context, args),
});

/**
 * All arguments are checked before the router is called, so a bad path, offset, limit or encoding
 * fails without a read.
 */
async function readPage(context: AgentToolContext, args: Record<string, unknown>) {
  const path = validateResourcePath(args.path);
  const [offset, limit] = [boundedResourceOffset(args.offset), boundedResourceRead(args.limit)];
  const encoding = validateEncoding(args.encoding);
  const site = requireSite(context);
  return context.executionRouter.read(context, site, 'file.read', path, offset, limit, encoding);
}

export const ftpSearchTool = ftpTool({
  ...CONTENT_READER,
  name: 'ftp_search',
  description:
    '在一个 FTP 文本文件，或一个文件夹下的所有文本文件中，搜索固定字符串（区分大小写），返回行号和整行；notSearched 列出未搜索的位置，例如链接指向的',
  properties: {
    path: PATH,
    query: { type: 'string', minLength: 1, maxLength: MAX_QUERY_CHARS },
    maxMatches: { type: 'integer', minimum: 1, maximum: SSH_FILE_SEARCH_MAX_MATCHES },
  },
  required: ['path', 'query'],
  capability: 'file.search',
  timeoutMs: SEARCH_TIMEOUT_MS,
  // Unlike ftp_read, this doesn't try the whole search ahead of the question. It only asks the
  // router whether the path may be searched, after the same argument checks that call makes.
  async look(context, args) {
    const { path } = readSearch(args);
    await context.executionRouter.assertSearchable(context, requireSite(context), 'file.search', path);
    return undefined;
  },
  async call(context, ref, args) {
    const { path, query, count } = readSearch(args);
    const found = await context.executionRouter.search(context, ref(), 'file.search', path, query, count);
    // The hint depends on whether anything was found, which is told by content not being empty.
    // Spread last, its fields would win over those of the result.
    return { path, query, ...found, ...patternHint(query, found.content !== '') };
  },
});

/**
 * The query has to be one non-empty line: a line feed, carriage return or NUL in it is refused,
 * and so is a query longer than MAX_QUERY_CHARS.
 */
function readSearch({ path, query, maxMatches }: Record<string, unknown>) {
  if (typeof query !== 'string' || !query || query.length > MAX_QUERY_CHARS || /[\0\r\n]/.test(query))
    throw new Refusal(say('AGENT_TEXT_QUERY_INVALID'));
  const count = boundedInteger(maxMatches, 50, 1, SSH_FILE_SEARCH_MAX_MATCHES, 'maxMatches');
  return { path: validateResourcePath(path), query, count };
}

const KEPT = '旧内容会保留，用户可随时恢复';

export const ftpPatchTool = ftpTool({
  name: 'ftp_patch',
  paths: { path: 'write' },
  description: `替换 FTP 文本文件中的几处文字，其余保持不变；find 必须逐字符一致。${KEPT}。`,
  properties: { path: PATH, operations: PATCH_OPERATIONS },
  required: ['path', 'operations'],
  risk: 'write',
  capability: 'file.write',
  timeoutMs: 90_000,
  // Works out the patched text without writing it. The digest of the old text goes into the
  // findings, and call compares it with the file it meets later.
  async look(context, args) {
    const { path, before, sha256, encoding, content } = await patch(context, args);
    // The bytes are dropped. This is done so that a text that fails to encode fails here, before
    // the person is asked, and not at the upload.
    encodeAtOnce(content, encoding);
    const harm = await findHarm(context, { path, text: content, before });
    return { sha256, ...harm, files: [await showFile(context, { path, before, after: content })] };
  },
  // Patches the file afresh instead of using the text from look, so the digest check below is what
  // ties the result to what the person saw.
  async call(context, _ref, args) {
    const { path, before, sha256, encoding, content, applied } = await patch(context, args);
    const found = findingsOf(args);
    // Without findings nobody was asked, and there is nothing to compare. With them, a file that
    // had digest A at the question and has digest B now is refused.
    if (found && found.sha256 !== sha256) throw changedSince(path);
    const change = { path, content, old: { content: before, sha256, encoding } };
    return { operations: applied, ...(await write(context, change)) };
  },
});

/**
 * Shared by look and call. writablePath checks the path first, then patchText gets a reader for
 * the old text instead of the text itself, because it also supplies the words that go with the
 * read.
 */
const patch = (context: AgentToolContext, args: Record<string, unknown>) =>
  patchText(args.operations, writablePath(args.path), (path, words) =>
    readOnSite(context, path, SSH_FILE_WRITE_MAX_BYTES, words),
  );

export const ftpWriteGuardedTool = ftpTool({
  name: 'ftp_write_guarded',
  paths: { path: 'write' },
  description: `写入 FTP 文本文件的全部内容。不提供 expectedSha256 时新建文件（已存在则拒绝）；提供时替换该文件，${KEPT}。只改几处时请用 ftp_patch。`,
  properties: {
    path: PATH,
    expectedSha256: { type: 'string', description: '被替换文件的 sha256（ftp_read 给出）；新建时省略' },
    content: { type: 'string', maxLength: RESOURCE_WRITE_MAX_BYTES, description: '完整的新内容' },
  },
  required: ['path', 'content'],
  version: '2.0.0',
  risk: 'write',
  capability: 'file.write',
  timeoutMs: 60_000,
  // For a replaced file the card gets the old text only, as the new one is already in the
  // arguments. For a new file there is no old text, so files is left out.
  async look(context, args) {
    const { path, content, old } = await readReplaced(context, args);
    encodeAtOnce(content, old?.encoding);
    const harm = await findHarm(context, { path, text: content, before: old?.content });
    return { ...harm, ...(old && { files: [await showFile(context, { path, before: old.content })] }) };
  },
  // Reads the old file again, so the digest or the free name is checked once more right before the
  // write.
  call: async (context, _ref, args) => write(context, await readReplaced(context, args)),
});

/**
 * What write needs for both tools. The presence of old decides between replacing and creating, so
 * a change to an existing file must carry it.
 */
interface Change {
  path: string;
  content: string;
  /** Absent for a new file. */
  old?: RemoteText | undefined;
}

/**
 * Tells a new file from a replaced one by expectedSha256 alone. Without it the name must be free;
 * with it the file must still have that digest. The content is checked before the server is
 * contacted in either case.
 */
async function readReplaced(context: AgentToolContext, args: Record<string, unknown>): Promise<Change> {
  const path = writablePath(args.path);
  const { content } = validateResourceContent(args.content);
  refuseRedacted(content);
  if (args.expectedSha256 === undefined) {
    // A file that can't be looked at is missing, or the upload will fail with the server's reason.
    if (await lookAtFile(context, path).catch(() => undefined)) throw nameTaken();
    return { path, content };
  }
  const expected = requireSha256(args.expectedSha256, 'expectedSha256');
  const old = await readOnSite(context, path, SSH_FILE_WRITE_MAX_BYTES, tellingWords(content));
  // The digest stands for the text the model has read. If the file has changed since, writing the
  // full content would wipe out that change.
  if (old.sha256 !== expected) throw new Refusal(say('AGENT_FTP_CHANGED_SINCE_READ', { path }));
  return { path, content, old };
}

const nameTaken = () => new Refusal(say('AGENT_FTP_NAME_TAKEN'));

const requireSite = ({ targetRef, boundTargets }: AgentToolContext) =>
  parseFileRef(requireResourceTarget(targetRef, 'ftp', boundTargets), 'targetRef');

const readOnSite = (context: AgentToolContext, path: string, maxBytes: number, words: readonly string[]) =>
  readResource(context, requireSite(context), path, { maxBytes, words });

/**
 * The last step of both writing tools. The order matters: harm is held back and the text encoded
 * before the upload, so a refusal in either leaves the server's file as it was.
 */
async function write(context: AgentToolContext, { path, content, old }: Change) {
  await holdBackHarm(context, { path, text: content, before: old?.content });
  // A new file gives overwrite false and no digest. A replaced one gives overwrite true and the
  // digest of the old text, so the router learns which version the change was made from.
  const overwriting = { overwrite: old !== undefined, expectedSha256: old?.sha256 };
  // The old file's encoding is used again, so replacing a text doesn't change how it is encoded.
  const bytes = encodeAtOnce(content, old?.encoding);
  const site = requireSite(context);
  return withWayBack(
    await context.executionRouter.upload(context, site, 'file.write', path, bytes, overwriting),
  );
}
