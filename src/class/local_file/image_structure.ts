import { LocalError } from '../../local/local_error';
import { type LocalPreviewImage, tag, webp } from '../../local/preview_format';

/** Reads exactly these bytes of the file. */
export type ReadAt = (position: number, length: number) => Promise<Buffer>;

/** A file with more pieces than this was made to keep its reader busy. */
const MAX_READS = 2 ** 17;

/**
 * Checks that every frame of an animation lies within its canvas. A viewer makes room for a frame by the
 * frame's own size, so a file with a small canvas could hold a frame that takes all memory. Nothing is
 * decoded.
 */
export async function validateLocalPreviewImage(
  format: LocalPreviewImage,
  size: number,
  readAt: ReadAt,
): Promise<boolean> {
  const structure = new ImageStructure(size, readAt);
  try {
    if (format.mimeType === 'image/gif') return await structure.isGif(format);
    if (format.mimeType === 'image/webp') return await structure.isWebp(format);
    return true;
  } catch (error) {
    if (error instanceof Damaged) return false;
    throw error;
  }
}

/** Thrown when the file's structure is broken. */
class Damaged extends Error {}

type Canvas = Pick<LocalPreviewImage, 'width' | 'height'>;

const TRAILER = 0x3b;
const EXTENSION = 0x21;
const FRAME = 0x2c;

class ImageStructure {
  #reads = 0;
  /** The number of pictures found so far. */
  #pictures = 0;

  constructor(
    private readonly size: number,
    private readonly readAt: ReadAt,
  ) {}

  async isGif(canvas: Canvas): Promise<boolean> {
    const header = await this.#read(0, 13);
    let position = 13 + colourTableBytes(header.readUInt8(10));
    for (;;) {
      const kind = await this.#byte(position++);
      if (kind === TRAILER) return this.#pictures > 0;
      if (kind === FRAME) position = await this.#gifFrame(position, canvas);
      else if (kind === EXTENSION) position = await this.#afterBlocks(position + 1);
      else return false;
    }
  }

  async isWebp(canvas: Canvas): Promise<boolean> {
    const header = await this.#read(0, 12);
    if (header.readUInt32LE(4) + 8 !== this.size) return false;
    await this.#webpChunks(12, this.size, canvas, false);
    return this.#pictures > 0;
  }

  /** Checks a frame, and gives the position after it. */
  async #gifFrame(position: number, canvas: Canvas): Promise<number> {
    const frame = await this.#read(position, 9);
    const [left, top, width, height] = [0, 2, 4, 6].map((at) => frame.readUInt16LE(at)) as Rectangle;
    requireWithin(canvas, [left, top, width, height]);
    const data = position + 9 + colourTableBytes(frame.readUInt8(8));
    const codeBits = await this.#byte(data);
    if (codeBits < 2 || codeBits > 8) throw new Damaged();
    this.#pictures++;
    return this.#afterBlocks(data + 1);
  }

  /**
   * Skips a chain of blocks, each of which begins with its length. An empty block ends the chain. Gives the
   * position after it.
   */
  async #afterBlocks(position: number): Promise<number> {
    let next = position;
    for (;;) {
      const length = await this.#byte(next++);
      if (length === 0) return next;
      next += length;
    }
  }

  async #webpChunks(start: number, end: number, canvas: Canvas, isNested: boolean): Promise<void> {
    let position = start;
    while (position < end) {
      const header = await this.#read(position, 8);
      const kind = tag(header, 0, 4);
      const length = header.readUInt32LE(4);
      const content = position + 8;
      position = content + length + (length % 2);
      if (position > end) throw new Damaged();
      if (kind === 'VP8 ' || kind === 'VP8L') await this.#webpPicture(header, content, length, canvas);
      else if (kind === 'ANMF' && !isNested) await this.#webpFrame(content, length, canvas);
      else if (kind === 'ANMF') throw new Damaged();
      // The header with the canvas is allowed only once, at the beginning.
      else if (kind === 'VP8X' && (isNested || content !== 20 || length !== 10)) throw new Damaged();
    }
  }

  async #webpPicture(header: Buffer, content: number, length: number, canvas: Canvas): Promise<void> {
    const start = await this.#read(content, Math.min(length, 10));
    const found = webp(Buffer.concat([header, start]));
    const fits = found.kind === 'image' && found.width === canvas.width && found.height === canvas.height;
    if (!fits) throw new Damaged();
    this.#pictures++;
  }

  async #webpFrame(content: number, length: number, canvas: Canvas): Promise<void> {
    if (length < 16) throw new Damaged();
    const frame = await this.#read(content, 16);
    const [left, top, width, height] = [0, 3, 6, 9].map((at) => frame.readUIntLE(at, 3)) as Rectangle;
    requireWithin(canvas, [left * 2, top * 2, width + 1, height + 1]);
    await this.#webpChunks(content + 16, content + length, { width: width + 1, height: height + 1 }, true);
  }

  async #byte(position: number): Promise<number> {
    return (await this.#read(position, 1)).readUInt8();
  }

  async #read(position: number, length: number): Promise<Buffer> {
    if (++this.#reads > MAX_READS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    if (position + length > this.size) throw new Damaged();
    const bytes = await this.readAt(position, length);
    if (bytes.length !== length) throw new Damaged();
    return bytes;
  }
}

type Rectangle = [left: number, top: number, width: number, height: number];

function requireWithin(canvas: Canvas, [left, top, width, height]: Rectangle): void {
  const isWithin = left + width <= canvas.width && top + height <= canvas.height;
  if (width === 0 || height === 0 || !isWithin) throw new Damaged();
}

/** The length of a GIF's colour table, from the byte that describes it. */
const colourTableBytes = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
