export interface ByteRange {
  /** `start` and `end` are both part of the range. */
  start: number;
  end: number;
  /** True if the request asked for a range, even if that is the whole file. */
  isPart: boolean;
}

/** The range of bytes that a request's Range header asks for; null if the file doesn't have it. */
export function byteRange(header: string | null, size: number): ByteRange | null {
  if (!header) return { start: 0, end: size - 1, isPart: false };
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!from && !to) return null;
  if (!Number.isSafeInteger(Number(from)) || !Number.isSafeInteger(Number(to))) return null;
  // Without a first byte, the number says how many bytes are asked for at the end of the file.
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start < size && end >= start ? { start, end, isPart: true } : null;
}
