const LINE_END = 10;

/** The number of line ends in the bytes. `indexOf` is many times faster here than a look at each byte. */
export function countLines(bytes: Buffer): number {
  let lines = 0;
  for (let at = bytes.indexOf(LINE_END); at >= 0; at = bytes.indexOf(LINE_END, at + 1)) lines += 1;
  return lines;
}
