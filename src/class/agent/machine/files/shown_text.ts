/** What a model sees of a file's text: never its secrets. */
import { sha256 } from '../../../local_file/digest';
import { LocalAgentContextError } from '../../policy/local_errors';
import { redactAgentText } from '../../policy/redaction';
import { decodeUtf8Page } from '../../tools/utf8_page';

export interface TextPart {
  bytes: Buffer;
  offset: number;
  limit: number;
  /** Of the whole file. */
  sizeBytes: number;
}

export function showPage({ path, version, ...part }: TextPart & { path: string; version: string }) {
  const page = { path, version, ...pageOf(part) };
  const isWhole = page.offset === 0 && page.bytesRead === page.sizeBytes;
  return isWhole ? { ...page, sha256: sha256(part.bytes) } : page;
}

export function pageOf({ bytes, offset, limit, sizeBytes }: TextPart) {
  const { content, bytesConsumed: bytesRead } = decodeText(bytes);
  const nextOffset = offset + bytesRead;
  return {
    ...{ content: redactAgentText(content), encoding: 'utf8' },
    ...{ offset, limit, nextOffset, bytesRead, sizeBytes, eof: nextOffset >= sizeBytes },
  };
}

/** Without the character that the end of the part has cut. */
export function decodeText(bytes: Buffer) {
  if (bytes.includes(0)) throw noText();
  try {
    return decodeUtf8Page(bytes);
  } catch {
    throw noText();
  }
}

const noText = () => new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');

const PREVIEW = { length: 300, before: 80, searched: 4096 };

/** A secret that the cut would part from its name must be found ahead of it. */
export function previewOf(line: string, found: number, query: string): string {
  const from = Math.max(0, found - PREVIEW.searched);
  const text = redactAgentText(line.slice(from, found + PREVIEW.searched));
  const start = Math.max(0, text.indexOf(query) - PREVIEW.before);
  return text.slice(start, start + PREVIEW.length);
}
