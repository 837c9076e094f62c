/** What a model sees of a file's text: never its secrets. */

import { sha256 } from '../../../../common/digest';
import type { TextEncoding } from '../../../../types/text_encoding';
import { MAX_RESULT_CHARS } from '../../policy/fitted_json';
import { LocalAgentContextError } from '../../policy/local_errors';
import { redactAgentText, redactPage } from '../../policy/redaction';
import { decodeTextPage } from '../../resources/file_text';

interface TextPart {
  /** What stands right before it, so that no secret is cut from its name. */
  ahead?: Buffer;
  bytes: Buffer;
  offset: number;
  limit: number;
  /** Of the whole file. */
  sizeBytes: number;
  /** Its own encoding, where none is given. */
  readIn?: TextEncoding | undefined;
}

/** So many fit beside any path. */
const LEAST_BYTES = 1024;

type ReadPart = TextPart & { path: string; version: string };

/**
 * As much of the part as fits into a result, up to the end of a line where there is one: of a longer one the middle would be
 * missing.
 */
export function showPage(part: ReadPart): ReturnType<typeof describePage> {
  const page = describePage(part);
  const { bytes } = part;
  const fitting = Math.floor((page.bytesRead * MAX_RESULT_CHARS) / JSON.stringify(page).length) - 1;
  if (fitting >= page.bytesRead - 1 || page.bytesRead <= LEAST_BYTES) return page;
  const end = Math.max(fitting, LEAST_BYTES);
  const lineEnd = bytes.lastIndexOf('\n', end - 1) + 1;
  return showPage({ ...part, bytes: bytes.subarray(0, lineEnd || end) });
}

function describePage({ path, version, ...part }: ReadPart) {
  const page = { path, version, ...pageOf(part) };
  const isWhole = page.offset === 0 && page.bytesRead === page.sizeBytes;
  return isWhole ? { ...page, sha256: sha256(part.bytes) } : page;
}

export function pageOf({ ahead, bytes, offset, limit, sizeBytes, readIn }: TextPart) {
  const { content, bytesConsumed: bytesRead, encoding } = decodeText(bytes, readIn);
  const nextOffset = offset + bytesRead;
  return {
    ...{ content: redactPage(ahead?.toString() ?? '', content), encoding },
    ...{ offset, limit, nextOffset, bytesRead, sizeBytes, eof: nextOffset >= sizeBytes },
  };
}

/** Without the character that the end of the part has cut. */
export function decodeText(bytes: Buffer, readIn?: TextEncoding) {
  if (bytes.includes(0)) throw noText();
  try {
    return decodeTextPage(bytes, readIn);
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
