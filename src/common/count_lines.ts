const LINE_END = 10;

/** How many lines end in the bytes. Looked for one by one, a line's end is found many times slower. */
export function countLines(bytes: Buffer): number {
  let lines = 0;
  for (let at = bytes.indexOf(LINE_END); at >= 0; at = bytes.indexOf(LINE_END, at + 1)) lines += 1;
  return lines;
}
