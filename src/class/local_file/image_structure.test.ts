/*
 * Builds small picture and text files byte by byte and checks what the local preview makes of
 * them. Formats and sizes are read from a file's head, text is decoded or refused, and the frames
 * of GIF and WebP files are checked against their canvas. The structure tests go through
 * `validate`, which first takes the canvas from the file itself and then hands it to
 * `validateLocalPreviewImage`.
 */
import { expect, test } from 'vitest';
import { inspectLocalPreviewFormat, type LocalPreviewImage } from '../../local/preview_format';
import { decodeLocalPreviewText } from '../../local/text_decoding';
import { validateLocalPreviewImage } from './image_structure';

/**
 * Strings are taken as latin1, so that '\x89' becomes the single byte 0x89 and not two bytes of
 * UTF-8.
 */
const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(
    parts.map((part) => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part))),
  );
/**
 * Four bytes, the lowest first: 258 gives 2, 1, 0, 0.
 */
const word = (value: number) => [0, 8, 16, 24].map((shift) => (value >>> shift) & 0xff);
/**
 * The length leaves out the padding byte that follows odd content. `chunk('ICCP', [1])` says 1 but
 * takes 10 bytes.
 */
const chunk = (kind: string, content: number[]) =>
  bytes(kind, word(content.length), content, content.length % 2 ? [0] : []);
/**
 * The length counts 'WEBP' and the chunks but not the eight bytes before them, hence the 4.
 * `isWebp` adds 8 and compares the sum with the file's size.
 */
const webpFile = (...chunks: Buffer[]) => {
  const content = Buffer.concat(chunks);
  return Buffer.concat([bytes('RIFF', word(content.length + 4), 'WEBP'), content]);
};
/** The format stores width and height less one. */
const canvas = (width: number, height: number) =>
  chunk('VP8X', [0, 0, 0, 0, width - 1, 0, 0, height - 1, 0, 0]);
/**
 * Width and height less one share a word, 14 bits for each. For 2 x 3 that is 1 + 2 * 16384 =
 * 32769, stored as 0x01, 0x80, 0, 0.
 */
const lossless = (width: number, height: number) =>
  chunk('VP8L', [0x2f, ...word((width - 1) | ((height - 1) << 14)), 0, 0, 0]);

/**
 * Ends right after the height, since the head alone must be enough. PNG stores its numbers with
 * the highest byte first.
 */
const PNG = bytes('\x89PNG\r\n\x1a\n', [0, 0, 0, 13], 'IHDR', [0, 0, 0, 2, 0, 0, 0, 3]);

// `found` is the type and size of a picture, or just the kind for anything else. In the lossy WebP
// the width is stored as 0x4002: its upper two bits are a scale, and the lower 14 give 2.
test.each<[what: string, head: Buffer, name: string, found: string]>([
  ['a PNG under any name', PNG, 'notes.txt', 'image/png 2 x 3'],
  ['a GIF', bytes('GIF89a', [2, 0, 3, 0]), 'a', 'image/gif 2 x 3'],
  ['a JPEG', bytes([0xff, 0xd8, 0xff, 0xc0, 0, 8, 8, 0, 3, 0, 2, 1]), 'a', 'image/jpeg 2 x 3'],
  [
    'a JPEG with a comment and fill bytes ahead of its size',
    bytes([0xff, 0xd8, 0xff, 0xfe, 0, 4, 1, 2, 0xff, 0xff, 0xff, 0xc2, 0, 8, 8, 0, 3, 0, 2, 1]),
    'a',
    'image/jpeg 2 x 3',
  ],
  ['a JPEG that never tells its size', bytes([0xff, 0xd8, 0xff, 0xda, 0, 8, 8, 0]), 'a', 'invalid'],
  ['a WebP with a canvas', webpFile(canvas(2, 3)), 'a', 'image/webp 2 x 3'],
  ['a lossless WebP', webpFile(lossless(2, 3)), 'a', 'image/webp 2 x 3'],
  ['a lossy WebP', webpFile(chunk('VP8 ', [0, 0, 0, 0x9d, 1, 0x2a, 2, 0x40, 3, 0])), 'a', 'image/webp 2 x 3'],
  ['a PNG without width', bytes(PNG.toString('latin1', 0, 16), [0, 0, 0, 0, 0, 0, 0, 3]), 'a', 'invalid'],
  ['a document', bytes('%PDF-1.7'), 'a.txt', 'unsupported'],
  ['text that calls itself a picture', bytes('no picture'), 'broken.PNG', 'invalid'],
  ['text that calls itself a document', bytes('no document'), 'broken.pdf', 'invalid'],
  ['text that calls itself a film', bytes('no film'), 'movie.mp4', 'unsupported'],
  ['a drawing', bytes('<svg onload="alert(1)"/>'), 'a.svg', 'text'],
  ['a hidden file without an extension', bytes(''), '.png', 'text'],
])('%s', (_, head, name, found) => {
  const format = inspectLocalPreviewFormat(head, name);
  const told =
    format.kind === 'image' ? `${format.mimeType} ${format.width} x ${format.height}` : format.kind;
  expect(told).toBe(found);
});

/**
 * The mark at the front is encoded as 0xff, 0xfe. After `swap16` it reads 0xfe, 0xff, which tells
 * the other byte order.
 */
const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');

// A null text means that the content is refused as text, and such rows name no encoding. The mark
// isn't part of the expected text.
test.each<[what: string, content: Buffer, text: string | null, encoding?: string]>([
  ['nothing', bytes(''), '', 'utf-8'],
  ['UTF-8 with a mark', Buffer.from('\ufeff中文😀'), '中文😀', 'utf-8'],
  ['UTF-16, the small end first', utf16('中文😀'), '中文😀', 'utf-16le'],
  ['UTF-16, the big end first', utf16('中文😀').swap16(), '中文😀', 'utf-16be'],
  ['a form feed and a C1 control character', Buffer.from('a\f\u0085'), 'a\f\u0085', 'utf-8'],
  ['half a UTF-16 character', bytes([0xff, 0xfe, 0x61]), null],
  ['broken UTF-8', bytes([0xc3, 0x28]), null],
  ['UTF-16 without a mark', bytes([0x78, 0]), null],
  ['a vertical tab', bytes('\v'), null],
  ['a cut character', bytes([0xe4, 0xb8]), null],
])('the text of %s', (_, content, text, encoding) => {
  expect(decodeLocalPreviewText(content)).toEqual(text === null ? null : { text, encoding });
});

// The first two heads stop inside a character: two of three UTF-8 bytes, and the first half of a
// surrogate pair. In the third, 0x61 follows where the character should go on, so the damage isn't
// at the end.
test('the head of a file may end within a character, and be broken nowhere else', () => {
  expect(decodeLocalPreviewText(bytes([0xe4, 0xb8]), true)?.text).toBe('');
  expect(decodeLocalPreviewText(bytes([0xff, 0xfe, 0x3d, 0xd8]), true)?.text).toBe('');
  expect(decodeLocalPreviewText(bytes([0xe4, 0xb8, 0x61]), true)).toBeNull();
});

function validate(file: Buffer): Promise<boolean> {
  const format = inspectLocalPreviewFormat(file, 'a') as LocalPreviewImage;
  return validateLocalPreviewImage(format, file.length, async (position, length) =>
    file.subarray(position, position + length),
  );
}

/**
 * A canvas of 1 x 1 without a colour table, so the content begins at byte 13.
 */
const gifOf = (...content: number[]) => bytes('GIF89a', [1, 0, 1, 0, 0, 0, 0], content);
/**
 * One row of pixels at the left top corner. After the code size of 2 comes a block of two bytes,
 * then the empty block that ends the data.
 */
const gifFrame = (width: number) => [0x2c, 0, 0, 0, 0, width, 0, 1, 0, 0, 2, 2, 0x44, 1, 0];
/**
 * The sizes are stored less one, so the zeros mean 1 x 1. `left` is stored halved: 1 means 2
 * pixels, and 2 + 1 goes beyond a canvas of width 1.
 */
const animationFrame = (left: number, ...content: Buffer[]) =>
  chunk('ANMF', [left, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, ...Buffer.concat(content)]);

test.each<[what: string, file: Buffer, isSound: boolean]>([
  ['a GIF of one frame', gifOf(0x21, 0xf9, 1, 0, 0, ...gifFrame(1), 0x3b), true],
  ['a GIF whose frame is larger than its canvas', gifOf(...gifFrame(200), 0x3b), false],
  ['a GIF without an end', gifOf(...gifFrame(1)), false],
  ['a GIF without a frame', gifOf(0x21, 0xf9, 1, 0, 0, 0x3b), false],
  ['a WebP of one picture', webpFile(canvas(1, 1), chunk('ICCP', [1]), lossless(1, 1)), true],
  ['an animated WebP', webpFile(canvas(1, 1), animationFrame(0, lossless(1, 1))), true],
  ['a WebP whose frame leaves its canvas', webpFile(canvas(1, 1), animationFrame(1, lossless(1, 1))), false],
  [
    'a WebP with a frame in a frame',
    webpFile(canvas(1, 1), animationFrame(0, animationFrame(0, lossless(1, 1)))),
    false,
  ],
  ['a WebP whose picture is larger than its canvas', webpFile(canvas(1, 1), lossless(9999, 9999)), false],
  ['a WebP with something behind it', bytes(webpFile(lossless(1, 1)).toString('latin1'), [0]), false],
  ['a WebP that tells its canvas late', webpFile(lossless(1, 1), canvas(1, 1)), false],
  ['a WebP without a picture', webpFile(canvas(1, 1), chunk('EXIF', [1])), false],
])('%s', async (_, file, isSound) => {
  expect(await validate(file)).toBe(isSound);
});

// Each block is a length of 1 and one byte, so the 300,000 bytes would need 150,000 reads, more
// than the 131,072 allowed. This rejects and doesn't answer false, which is kept for broken files.
test('a picture of endless small pieces is given up', async () => {
  const file = Buffer.concat([gifOf(0x21, 0xf9), Buffer.alloc(300_000, 1)]);
  await expect(validate(file)).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
});
