/** Pages of files that the model is given, and what it writes: the same for every kind of server. */
import { webcrypto } from 'node:crypto';
import { Refusal } from '../../../common/errors';
import { validateTransferBuffer } from './file_input';
import type { AgentFilePage } from './operations';
import { decodeUtf8Page } from './utf8_page';

/** `bytes` are those from the offset on, up to the limit. */
export function filePage(
  asked: Pick<AgentFilePage, 'path' | 'offset' | 'limit'>,
  sizeBytes: number,
  bytes: Buffer,
  refusal: string,
): AgentFilePage {
  if (bytes.includes(0)) throw new Refusal(refusal);
  const { content, bytesConsumed: bytesRead } = decodeUtf8Page(bytes);
  return { ...asked, bytesRead, sizeBytes, content, eof: asked.offset + bytesRead >= sizeBytes };
}

export interface NewContent {
  bytes: Buffer;
  /** Refusals. */
  exists: string;
  isNoFile: string;
}

export const newText = (text: string): NewContent => ({
  bytes: Buffer.from(text),
  exists: '目标文件已存在；请明确提供 overwrite=true',
  isNoFile: '目标路径不是普通文件',
});

export const newBytes = (bytes: Buffer): NewContent => ({
  bytes: validateTransferBuffer(bytes),
  exists: 'target already exists; explicitly set overwrite=true',
  isNoFile: 'target path is not a regular file',
});

/** In hexadecimal digits, worked out beside this thread. */
export async function sha256Of(bytes: Buffer): Promise<string> {
  return Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes)).toString('hex');
}
