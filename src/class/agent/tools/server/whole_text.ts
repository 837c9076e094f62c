import { createHash } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { TextEncoding } from '../../../../types/text_encoding';
import { decodeWhole, NoTextFile, notText } from '../../resources/file_text';
import type { AgentToolContext } from '../tool';
import { validateFilePath } from './arguments';
import { refuseBinary } from './file_read';
import { fromBase64, openRegularFile, printed } from './server_file';
import { executeAgentCommand, failureOf } from './server_tool';

export interface RemoteText {
  /** Includes the byte order mark, if the file has one. */
  content: string;
  /** The digest of the file's bytes. */
  sha256: string;
  encoding: TextEncoding;
}

interface Reading {
  timeoutMs?: number;
  /** Words that the text should hold, which help to find its encoding. */
  words?: readonly string[];
}

/**
 * Reads a whole text file of the call's server at once. In pages, a large one would take longer than a tool
 * may.
 */
export async function readInItsEncoding(
  context: AgentToolContext,
  path: unknown,
  maxBytes: number,
  { timeoutMs = 15_000, words }: Reading = {},
): Promise<RemoteText> {
  const script = `${openRegularFile(validateFilePath(path))}
${printed('content_base64', `head -c ${maxBytes + 1}`)}`;
  // Base64 makes four characters of three bytes.
  const limits = { timeoutMs, maxOutputChars: Math.ceil(maxBytes / 3) * 4 + 100 };
  const execution = await executeAgentCommand(context, script, limits);
  const failure = failureOf(execution);
  if (failure) throw new Refusal(failure);
  if (execution.truncated) throw new Refusal(say('AGENT_READ_TRUNCATED'));
  const [, text] = /^content_base64=(.*)\n$/.exec(execution.stdout) ?? [];
  if (text === undefined) throw new Refusal(say('AGENT_TEXT_UNREADABLE'));
  return decodeInTurns(text, maxBytes, words);
}

/**
 * The longest file whose old text the person sees before it changes. Longer ones are changed without a
 * comparison.
 */
const MAX_SHOWN_BYTES = 512 * 1024;

/** Undefined if the file can't be shown as text. */
export async function readShownText(
  context: AgentToolContext,
  path: string,
  { maxBytes = MAX_SHOWN_BYTES, words }: { maxBytes?: number; words?: readonly string[] } = {},
): Promise<RemoteText | undefined> {
  try {
    return await readInItsEncoding(context, path, maxBytes, { words });
  } catch (error) {
    if (error instanceof NoTextFile) return undefined;
    throw error;
  }
}

/** Decoding so many characters takes a few milliseconds. After each piece, others get their turn. */
const PIECE_CHARS = 256 * 1024;

async function decodeInTurns(
  base64: string,
  maxBytes: number,
  words?: readonly string[],
): Promise<RemoteText> {
  const hash = createHash('sha256');
  const pieces: Buffer[] = [];
  let size = 0;
  for (let position = 0; position < base64.length; position += PIECE_CHARS) {
    const bytes = fromBase64(base64.slice(position, position + PIECE_CHARS));
    if (!bytes) throw new Refusal(say('AGENT_TEXT_UNREADABLE'));
    size += bytes.length;
    if (size > maxBytes) throw new NoTextFile(`file exceeds ${maxBytes} bytes`);
    refuseBinary(bytes);
    hash.update(bytes);
    pieces.push(bytes);
    await setImmediate();
  }
  const read = await decodeWhole(Buffer.concat(pieces), words);
  if (!read) throw notText();
  return { content: read.text, sha256: hash.digest('hex'), encoding: read.encoding };
}
