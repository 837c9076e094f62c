/**
 * With so many items a piece has some 100 KB. JavaScript engines store longer texts separately, and creating
 * each of those takes much longer.
 */
const ITEMS_IN_PIECE = 300;

/**
 * A long list that a worker thread has packed for the page. The main process passes the pieces on without
 * reading them, so that they cost it no time. The page gets the list itself.
 */
export class PackedList<Item> {
  declare readonly item: Item;

  constructor(readonly pieces: Uint8Array<ArrayBuffer>[]) {}
}

/** Cuts a list into pieces, each of which is JSON by itself. */
export function piecesOf(list: unknown[]): Uint8Array<ArrayBuffer>[] {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  for (let at = 0; at < list.length; at += ITEMS_IN_PIECE) {
    const part = JSON.stringify(list.slice(at, at + ITEMS_IN_PIECE));
    pieces.push(new TextEncoder().encode(part));
  }
  return pieces;
}
