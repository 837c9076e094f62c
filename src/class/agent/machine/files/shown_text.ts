/** What a model sees of a file's text: never its secrets. */
import { sha256 } from '../../../local_file/digest';
import { LocalAgentContextError } from '../../policy/local_errors';
import { redactAgentText } from '../../policy/redaction';
import { decodeUtf8Page } from '../../tools/utf8_page';

export interface ReadPart {
  path: string;
  version: string;
  bytes: Buffer;
  offset: number;
  limit: number;
  /** Of the whole file. */
  sizeBytes: number;
}

export function showPage({ path, version, bytes, offset, limit, sizeBytes }: ReadPart) {
  const { content, bytesConsumed: bytesRead } = decode(bytes);
  const nextOffset = offset + bytesRead;
  const data = {
    ...{ path, version, content: redactAgentText(content), encoding: 'utf8' },
    ...{ offset, limit, nextOffset, bytesRead, sizeBytes, eof: nextOffset >= sizeBytes },
  };
  const isWhole = offset === 0 && bytesRead === sizeBytes;
  return isWhole ? { ...data, sha256: sha256(bytes) } : data;
}

function decode(bytes: Buffer) {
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
