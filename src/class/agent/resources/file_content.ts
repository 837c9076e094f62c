/** The pages in which the model gets files, the same for every kind of server. */

import { webcrypto } from 'node:crypto';
import { say } from '../../../common/say';
import type { TextEncoding } from '../../../types/text_encoding';
import type { FtpCommands } from '../../ftp/commands';
import { redactPage } from '../policy/redaction';
import { decodeTextPage, NoTextFile, type PageWithAhead } from './file_text';
import type { AgentFilePage } from './operations';

/**
 * FTP always sends a file up to its end. So a file of up to this size is fetched whole and cut into pages
 * here.
 */
export const MAX_FETCHED_BYTES = 4 * 1024 * 1024;

/**
 * Gives a file from the offset to its end, with as many bytes `ahead` of it. Those don't count for the limit,
 * which the model is told of.
 */
export function readFromSite(
  commands: FtpCommands,
  path: string,
  { offset = 0, ahead = 0, maxBytes = MAX_FETCHED_BYTES } = {},
): Promise<Buffer> {
  const tooLarge = offset > 0 ? 'AGENT_FTP_REST_TOO_LARGE' : 'AGENT_FTP_TOO_LARGE';
  return commands.read(path, maxBytes + ahead, say(tooLarge, { max: maxBytes }), offset - ahead);
}

export function filePage(
  asked: Pick<AgentFilePage, 'path' | 'offset' | 'limit'>,
  sizeBytes: number,
  { ahead, page }: PageWithAhead,
  { refusal, encoding }: { refusal: string; encoding?: TextEncoding | undefined },
): AgentFilePage {
  const bytes = page.subarray(0, asked.limit);
  if (bytes.includes(0)) throw new NoTextFile(refusal);
  const { bytesConsumed: bytesRead, content, ...text } = decodeTextPage(bytes, encoding);
  const shown = { ...text, content: redactPage(ahead.toString(), content) };
  const nextOffset = asked.offset + bytesRead;
  return { ...asked, ...shown, bytesRead, nextOffset, sizeBytes, eof: nextOffset >= sizeBytes };
}

/** The digest in hexadecimal digits. It is computed beside this thread, which can go on meanwhile. */
export async function sha256Of(bytes: Buffer): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes)).toString('hex');
}
