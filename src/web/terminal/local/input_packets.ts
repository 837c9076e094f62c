/** The service takes no more at once. */
const MAX_BYTES = 64 * 1024;
/** No character takes more in UTF-8 for each of its units. */
const BYTES_PER_UNIT = 3;
const UNITS = Math.floor(MAX_BYTES / BYTES_PER_UNIT);

const isSecondHalf = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;

/** Cuts what is typed or pasted into pieces that the service takes, never through a character. */
export function inputPackets(text: string): string[] {
  const packets: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = start + UNITS;
    if (end < text.length && isSecondHalf(text.charCodeAt(end))) end -= 1;
    packets.push(text.slice(start, end));
    start = end;
  }
  return packets;
}
