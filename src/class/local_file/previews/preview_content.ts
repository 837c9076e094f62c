import { inspectLocalPreviewFormat, type LocalPreviewImage } from '../../../local/preview_format';
import { decodeLocalPreviewText, isPlainText } from '../../../local/text_decoding';
import type { LocalFilePreviewContent } from '../../../types/local_file_editing';
import { decodeText } from '../../storage/encoded_text';
import { validateLocalPreviewImage } from '../image_structure';
import type { OpenFile } from '../open_file';

/** This much of a file's beginning tells its format, and the size of nearly every photo. */
const HEAD_BYTES = 256 * 1024;
const MAX_TEXT_BYTES = 1024 * 1024;
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
/** The page can draw a picture of this size without a pause. Decoded, a pixel takes four bytes. */
const MAX_PIXELS = 20_000_000;
/** An animation is checked in many small steps, so the file is read in larger pieces of this size. */
const WINDOW_BYTES = 64 * 1024;

/** What is shown of a file. A picture gets its address later. */
export type PreviewContent = Exclude<LocalFilePreviewContent, { kind: 'image' }> | LocalPreviewImage;

export async function readPreview(
  file: OpenFile,
  name: string,
  signal: AbortSignal,
): Promise<PreviewContent> {
  const size = Number(file.info.size);
  const head = await file.read(0, Math.min(size, HEAD_BYTES), signal);
  const format = inspectLocalPreviewFormat(head, name);
  switch (format.kind) {
    case 'invalid':
      return INVALID;
    case 'unsupported':
      return { kind: 'unsupported', reason: 'type', limit: null };
    case 'text':
      return readText(file, size, head, signal);
    case 'image':
      return checkImage(file, size, format, signal);
  }
}

const INVALID: PreviewContent = { kind: 'invalid', reason: 'format', limit: null };
const NO_TEXT: PreviewContent = { kind: 'unsupported', reason: 'encoding', limit: null };

async function readText(
  file: OpenFile,
  size: number,
  head: Buffer,
  signal: AbortSignal,
): Promise<PreviewContent> {
  const isWhole = head.length === size;
  const start = decodeLocalPreviewText(head, !isWhole);
  // Control characters are the same in all encodings except UTF-16, so the check works on the plain bytes.
  if (!start && !isPlainText(head.toString('latin1'))) return NO_TEXT;
  if (size > MAX_TEXT_BYTES) return { kind: 'too-large', reason: 'bytes', limit: MAX_TEXT_BYTES };
  if (start && isWhole) return { kind: 'text', ...start };
  const { text, encoding } = await decodeText(await file.read(0, size, signal));
  return isPlainText(text) ? { kind: 'text', text: text.replace(/^\ufeff/, ''), encoding } : NO_TEXT;
}

async function checkImage(
  file: OpenFile,
  size: number,
  image: LocalPreviewImage,
  signal: AbortSignal,
): Promise<PreviewContent> {
  if (size > MAX_IMAGE_BYTES) return { kind: 'too-large', reason: 'bytes', limit: MAX_IMAGE_BYTES };
  if (image.width * image.height > MAX_PIXELS)
    return { kind: 'too-large', reason: 'pixels', limit: MAX_PIXELS };

  let start = 0;
  let window: Buffer = Buffer.alloc(0);
  const isSound = await validateLocalPreviewImage(image, size, async (position, length) => {
    if (position < start || position + length > start + window.length) {
      start = position;
      window = await file.read(position, Math.min(WINDOW_BYTES, size - position), signal);
    }
    return window.subarray(position - start, position - start + length);
  });
  return isSound ? image : INVALID;
}
