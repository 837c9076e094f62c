/** What a model sees of a file's text: never its secrets. */

import { sha256 } from '../../../../common/digest';
import type { TextEncoding } from '../../../../types/text_encoding';
import { MAX_RESULT_CHARS } from '../../policy/fitted_json';
import { LocalAgentContextError } from '../../policy/local_errors';
import { redactFoundLine, redactPage } from '../../policy/redaction';
import { decodeTextPage } from '../../resources/file_text';

interface TextPart {
  /** The text right before the part, so that no secret is cut from its name. */
  ahead?: Buffer;
  bytes: Buffer;
  offset: number;
  limit: number;
  /** Size of the whole file. */
  sizeBytes: number;
  /** The encoding to read the text in; by default the file's own. */
  readIn?: TextEncoding | undefined;
}

/** This many bytes fit into a result beside any path. */
const LEAST_BYTES = 1024;

type ReadPart = TextPart & { path: string; version: string };

/**
 * Shows as much of the part as fits into a result, ending at the end of a line where possible. A longer
 * result would lose its middle.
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

/** Decodes the bytes, without a character that the end of the part cuts in two. */
export function decodeText(bytes: Buffer, readIn?: TextEncoding) {
  if (bytes.includes(0)) throw noText();
  try {
    return decodeTextPage(bytes, readIn);
  } catch {
    throw noText();
  }
}

const noText = () => new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');

const PREVIEW = { length: 300, before: 80 };

/**
 * A part of a found line, which is cut only after its secrets were taken out: the cut could part one from its name.
 * Undefined if the words are in a secret.
 */
export function previewOf(...line: Parameters<typeof redactFoundLine>): string | undefined {
  const shown = redactFoundLine(...line);
  const start = Math.max(0, (shown?.found ?? 0) - PREVIEW.before);
  return shown?.text.slice(start, start + PREVIEW.length);
}
