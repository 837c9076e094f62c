/** Some 100 KB: engines keep longer texts apart, and each of them takes much longer. */
const ITEMS_IN_PIECE = 300;

/**
 * A long list that a thread has packed for the page. The main process passes the pieces on unread, so that they
 * cost it no time; the page gets the list.
 */
export class PackedList<Item> {
  declare readonly item: Item;

  constructor(readonly pieces: Uint8Array<ArrayBuffer>[]) {}
}

/** Each is a part of the list in JSON. */
export function piecesOf(list: unknown[]): Uint8Array<ArrayBuffer>[] {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  for (let at = 0; at < list.length; at += ITEMS_IN_PIECE) {
    const part = JSON.stringify(list.slice(at, at + ITEMS_IN_PIECE));
    pieces.push(new TextEncoder().encode(part));
  }
  return pieces;
}
