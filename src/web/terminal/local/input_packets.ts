/** The service refuses longer input. */
const MAX_BYTES = 64 * 1024;
/** The most bytes that UTF-8 needs for each code unit of a string. */
const BYTES_PER_UNIT = 3;
const UNITS = Math.floor(MAX_BYTES / BYTES_PER_UNIT);

const isSecondHalf = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;

/** Cuts typed or pasted text into pieces that the service accepts, never through a character. */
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
