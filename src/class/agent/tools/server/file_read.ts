/*
 * Reads one page of a text file on a server and hides the secrets in it. A shell script opens the
 * file and prints its size, the range and the bytes as Base64; `parseReadOutput` checks that
 * output, decodes the page and works out where the next one begins. Bytes from ahead of the page
 * are fetched as well, because they can show that a value on the page is a secret. They serve the
 * redaction alone and don't count as read.
 */
import { sha256 } from '../../../../common/digest';
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { TextEncoding } from '../../../../types/text_encoding';
import { redactPage } from '../../policy/redaction';
import { READ_IN, validateEncoding } from '../../resources/file_input';
import { decodeTextPage, NoTextFile, partPage, rangesOfPage } from '../../resources/file_text';
import { schemaOf } from '../schema';
import { boundedInteger, validateFilePath } from './arguments';
import { fromBase64, openRegularFile, printed } from './server_file';
import { answerOf, executeAgentCommand, lookOrRefuse, serverTool } from './server_tool';

const SSH_FILE_READ_MAX_OFFSET_BYTES = 2 ** 40;
/** A result with so much text is still shown to the model whole. */
export const SSH_FILE_READ_MAX_BYTES = 16_000;

/**
 * What the tools that show the text of a file have in common. One approval serves all of them only while
 * these values agree.
 */
export const CONTENT_READER = {
  paths: { path: 'read' },
  version: '1.2.0',
  risk: 'controlled',
  approvalScopes: ['once', 'call_signature'],
  timeoutMs: 20_000,
} as const;

export const fileReadTool = serverTool({
  ...CONTENT_READER,
  definition: {
    name: 'file_read',
    description:
      '读取 Linux 文本文件，每次最多 16000 字节；用 offset=nextOffset 继续读取。一次读完时附 sha256',
    parameters: schemaOf(
      {
        path: { type: 'string', description: '普通文件的绝对路径' },
        offset: {
          type: 'integer',
          minimum: 0,
          maximum: SSH_FILE_READ_MAX_OFFSET_BYTES,
          description: '字节偏移量，默认 0',
        },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: SSH_FILE_READ_MAX_BYTES,
          description: '读取字节数，默认且最多 16000',
        },
        encoding: READ_IN,
      },
      ['path'],
    ),
  },
  capability: 'file.read',
  async look(context, { path, offset, limit, encoding }) {
    validateEncoding(encoding);
    // Only the opening part of the script runs here, so a link, a pipe or a locked file is refused
    // before anybody is asked. Building the full command also checks `offset` and `limit`.
    await lookOrRefuse(context, openRegularFile(buildFileReadCommand(path, offset, limit).path));
    return undefined;
  },
  async execute(context, args) {
    const { command, path } = buildFileReadCommand(args.path, args.offset, args.limit);
    const encoding = validateEncoding(args.encoding);
    // The command gets less time than the 20 seconds of the whole tool.
    const execution = await executeAgentCommand(context, command, { timeoutMs: 15_000 });
    return answerOf(execution, (stdout) => ({ path, ...parseReadOutput(stdout, encoding) }));
  },
});

export function buildFileReadCommand(path: unknown, offset?: unknown, limit?: unknown) {
  const checked = {
    path: validateFilePath(path),
    offset: boundedInteger(offset, 0, 0, SSH_FILE_READ_MAX_OFFSET_BYTES, 'offset'),
    limit: boundedInteger(limit, SSH_FILE_READ_MAX_BYTES, 1, SSH_FILE_READ_MAX_BYTES, 'limit'),
  };
  return { ...checked, command: readScript(checked.path, checked.offset, checked.limit) };
}

function readScript(path: string, offset: number, limit: number): string {
  const [heading, page] = rangesOfPage({ offset, limit });
  // Both `dd` read the same open input, and the second starts where the first has stopped. The
  // skip is therefore counted from the end of the heading: with a heading of 100 bytes, a page at
  // 500 skips 400. Swapping the two would break this.
  const skipped = page.offset - heading.length;
  const read = `dd bs=1 count=${heading.length} status=none
dd bs=1 skip=${skipped} count=${page.length} status=none`;
  // The size is taken from the open input and not from the path, so it belongs to the file that is
  // read even if the name has come to mean another one.
  return `${openRegularFile(path)}
size=$(stat -L -c %s /proc/self/fd/0) || exit
printf 'size=%s\\noffset=${offset}\\nlimit=${limit}\\n' "$size"
${printed('content_base64', read)}`;
}

/**
 * The whole output has to match, so an extra line printed by the server makes it unreadable. The
 * Base64 part may be empty, as it is for an empty file.
 */
const READ_OUTPUT = /^size=(\d+)\noffset=(\d+)\nlimit=(\d+)\ncontent_base64=([A-Za-z0-9+/=]*)\n?$/;

export function parseReadOutput(stdout: string, readIn?: TextEncoding) {
  const [, ...fields] = READ_OUTPUT.exec(stdout) ?? [];
  if (fields.length === 0) throw new Refusal(say('AGENT_TEXT_UNREADABLE'));
  const [sizeBytes = 0, offset = 0, limit = 0] = fields.slice(0, 3).map(Number);
  // The pattern takes digits of any length, but above 2 ** 53 - 1 the sums of offsets would no
  // longer be exact.
  if (![sizeBytes, offset, limit].every(Number.isSafeInteger))
    throw new Refusal(say('AGENT_STAT_OUT_OF_RANGE'));
  const read = fromBase64(fields[3] ?? '');
  // An empty file passes, since an empty buffer still counts as true.
  if (!read) throw new Refusal(say('AGENT_TEXT_NOT_BASE64'));
  const { ahead, page: bytes } = partPage(read, offset);
  if (bytes.length > Math.min(limit, SSH_FILE_READ_MAX_BYTES))
    throw new Refusal(say('AGENT_TEXT_OVER_LIMIT'));
  // Has to come before decoding, as a zero byte is valid in UTF-8 and would go through as text.
  refuseBinary(bytes);
  const { content: text, bytesConsumed: bytesRead, encoding } = decodeTextPage(bytes, readIn);
  const content = redactPage(ahead.toString(), text);
  // A character cut at the end of the page isn't consumed, so the next page starts with its first
  // byte.
  const nextOffset = offset + bytesRead;
  // The files of /proc say that they are empty, and a log grows while it is read.
  const eof = nextOffset === sizeBytes || (nextOffset > sizeBytes && bytes.length < limit);
  // The digest is that of the raw bytes, not of the redacted text, and so can serve as
  // `expectedSha256` for a write. A later page gets none, even if it reaches the end.
  const isWhole = eof && offset === 0;
  return {
    ...{ content, encoding, offset, limit, bytesRead, sizeBytes, nextOffset, eof },
    ...(isWhole && { sha256: sha256(bytes) }),
  };
}

export function refuseBinary(bytes: Buffer): void {
  if (bytes.includes(0)) throw new NoTextFile(say('AGENT_TEXT_BINARY'));
}
