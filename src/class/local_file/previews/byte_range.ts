export interface ByteRange {
  /** Both are part of it. */
  start: number;
  end: number;
  /** Asked for, even when it is the whole file. */
  isPart: boolean;
}

/** What a request's Range header asks of a file, or null when the file doesn't have it. */
export function byteRange(header: string | null, size: number): ByteRange | null {
  if (!header) return { start: 0, end: size - 1, isPart: false };
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!from && !to) return null;
  if (!Number.isSafeInteger(Number(from)) || !Number.isSafeInteger(Number(to))) return null;
  // Without a first byte it is the last ones, so many.
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start < size && end >= start ? { start, end, isPart: true } : null;
}
