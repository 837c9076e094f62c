import { extname } from 'node:path';

export interface LocalPreviewImage {
  kind: 'image';
  mimeType: 'image/png' | 'image/gif' | 'image/webp' | 'image/jpeg';
  /** The size of the canvas. Neither side is zero. */
  width: number;
  height: number;
}

export type LocalPreviewFormat =
  | LocalPreviewImage
  /** A damaged picture, or a name that promises one, or a document, that isn't there. */
  | { kind: 'invalid' }
  /** Something that is never shown. */
  | { kind: 'unsupported' }
  /** None of the others, so that the bytes decide whether this is text. */
  | { kind: 'text' };

const INVALID = { kind: 'invalid' } as const;
const UNSUPPORTED = { kind: 'unsupported' } as const;

const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n';
const SHOWN = new Set(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.pdf']);
const NEVER_SHOWN = new Set(
  (
    '.mp3 .mp4 .m4a .mov .wav .ogg .flac .avi .mkv .zip .gz .bz2 .xz .7z .rar .exe .dll .so .dylib ' +
    '.woff .woff2 .ttf .ico .bmp .tif .tiff .heic .avif'
  ).split(' '),
);

/**
 * What a file is, by its first bytes. Its name can only keep it from being shown: no name makes a picture,
 * and pages, drawings and scripts are text.
 */
export function inspectLocalPreviewFormat(head: Buffer, name: string): LocalPreviewFormat {
  const signed = pictureBySignature(head);
  if (signed) return signed;
  if (/^%PDF-[12]\.\d/.test(tag(head, 0, 8))) return UNSUPPORTED;
  const extension = extname(name).toLowerCase();
  if (SHOWN.has(extension)) return INVALID;
  return NEVER_SHOWN.has(extension) ? UNSUPPORTED : { kind: 'text' };
}

function pictureBySignature(head: Buffer): LocalPreviewFormat | null {
  if (head.length >= 24 && tag(head, 0, 8) === PNG_SIGNATURE) return png(head);
  if (head.length >= 10 && /^GIF8[79]a$/.test(tag(head, 0, 6)))
    return picture('image/gif', head.readUInt16LE(6), head.readUInt16LE(8));
  if (head.length >= 16 && tag(head, 0, 4) === 'RIFF' && tag(head, 8, 12) === 'WEBP')
    return webp(head.subarray(12));
  return head[0] === 0xff && head[1] === 0xd8 ? jpeg(head) : null;
}

function png(head: Buffer): LocalPreviewFormat {
  if (head.readUInt32BE(8) !== 13 || tag(head, 12, 16) !== 'IHDR') return INVALID;
  return picture('image/png', head.readUInt32BE(16), head.readUInt32BE(20));
}

/**
 * Reads the size of a picture from the first chunk of a file, or from any other that holds a picture. It
 * takes the chunk's header and the start of its content.
 */
export function webp(chunk: Buffer): LocalPreviewFormat {
  const kind = tag(chunk, 0, 4);
  if (kind === 'VP8X' && chunk.length >= 18)
    return picture('image/webp', 1 + chunk.readUIntLE(12, 3), 1 + chunk.readUIntLE(15, 3));
  if (kind === 'VP8L' && chunk.length >= 13 && chunk[8] === 0x2f) {
    const sizes = chunk.readUInt32LE(9);
    return picture('image/webp', (sizes & 0x3fff) + 1, ((sizes >>> 14) & 0x3fff) + 1);
  }
  if (kind === 'VP8 ' && chunk.length >= 18 && tag(chunk, 11, 14) === '\x9d\x01*')
    return picture('image/webp', chunk.readUInt16LE(14) & 0x3fff, chunk.readUInt16LE(16) & 0x3fff);
  return INVALID;
}

const END_OF_IMAGE = 0xd9;
const START_OF_SCAN = 0xda;

/**
 * Goes from segment to segment until one tells the size. A segment beyond the bytes that are given counts as
 * missing.
 */
function jpeg(head: Buffer): LocalPreviewFormat {
  let position = 2;
  while (position + 4 <= head.length) {
    if (head[position] !== 0xff) return INVALID;
    while (head[position] === 0xff) position++;
    const marker = head[position++];
    if (marker === undefined || marker === END_OF_IMAGE || marker === START_OF_SCAN) return INVALID;
    if (marker === 1 || (marker >= 0xd0 && marker <= 0xd7)) continue;
    if (position + 2 > head.length) return INVALID;
    const length = head.readUInt16BE(position);
    if (length < 2 || position + length > head.length) return INVALID;
    if (isFrameHeader(marker)) {
      if (length < 8) return INVALID;
      return picture('image/jpeg', head.readUInt16BE(position + 5), head.readUInt16BE(position + 3));
    }
    position += length;
  }
  return INVALID;
}

/** Whether a segment tells the size. The others of this range are tables. */
const isFrameHeader = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

function picture(mimeType: LocalPreviewImage['mimeType'], width: number, height: number): LocalPreviewFormat {
  return width > 0 && height > 0 ? { kind: 'image', mimeType, width, height } : INVALID;
}

export const tag = (bytes: Buffer, start: number, end: number) => bytes.toString('latin1', start, end);
