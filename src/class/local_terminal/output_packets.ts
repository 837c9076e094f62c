/** The most text that one event carries, and that one input may hold. */
export const PACKET_LIMIT = 65_536;

/** Cuts text into pieces of whole characters, so that each can be shown by itself. */
export function outputPackets(text: string): { data: string; bytes: number }[] {
  const total = Buffer.byteLength(text);
  if (total <= PACKET_LIMIT) return total === 0 ? [] : [{ data: text, bytes: total }];
  const packets: { data: string; bytes: number }[] = [];
  let start = 0;
  let end = 0;
  let bytes = 0;
  for (const character of text) {
    const size = Buffer.byteLength(character);
    if (bytes + size > PACKET_LIMIT) {
      packets.push({ data: text.slice(start, end), bytes });
      start = end;
      bytes = 0;
    }
    end += character.length;
    bytes += size;
  }
  packets.push({ data: text.slice(start), bytes });
  return packets;
}
