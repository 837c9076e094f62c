import { setImmediate } from 'node:timers/promises';
import { say } from '../../../common/say';

/** From a difference on, so many lines of each side are compared at once. More would hold up the program. */
const MAX_DIFF_LINES = 400;
const MAX_DIFF_CHARS = 24_000;
/** So many equal lines before and after a difference show where it is. */
const CONTEXT_LINES = 3;

/**
 * Lists the lines that differ between two texts and counts the equal ones between them. Of a changed line,
 * the new one comes first. If the comparison ends early, the last line says where.
 */
export async function buildBoundedArtifactDiff(
  left: string,
  right: string,
): Promise<{ diff: string; truncated: boolean }> {
  const [old, current] = linesOf(left, right);
  const [oldEnd, newEnd] = withoutCommonEnd(old, current);
  const told = new ToldLines();
  let [i, j] = [0, 0];
  while (i < oldEnd || j < newEnd) {
    const isAlike = i < oldEnd && j < newEnd && old[i] === current[j];
    const ends = [Math.min(oldEnd, i + MAX_DIFF_LINES), Math.min(newEnd, j + MAX_DIFF_LINES)] as const;
    const isRest = ends[0] === oldEnd && ends[1] === newEnd;
    const next = isAlike
      ? [`  ${old[i]}`]
      : nextChange(old.slice(i, ends[0]), current.slice(j, ends[1]), isRest);
    if (next.length === 0 || told.isFull) {
      const rest = say('AGENT_NOT_COMPARED', { left: i + 1, right: j + 1 });
      return { diff: `${told.text}\n… ${rest}`, truncated: true };
    }
    for (const line of next) {
      told.add(line);
      if (!line.startsWith('+')) i += 1;
      if (!line.startsWith('-')) j += 1;
    }
    // Each comparison blocks the program for about a millisecond, so others get their turn after it.
    if (!isAlike) await setImmediate();
  }
  for (const line of old.slice(oldEnd)) told.add(`  ${line}`);
  return { diff: told.text, truncated: told.isFull };
}

/**
 * If both texts end with a line feed, it is left out, so that no empty last line is compared. If only one
 * does, that counts as a difference.
 */
function linesOf(...texts: [left: string, right: string]) {
  const areEnded = texts.every((text) => text.endsWith('\n'));
  const [old = [], current = []] = texts.map((text) => (areEnded ? text.slice(0, -1) : text).split('\n'));
  return [old, current] as const;
}

function withoutCommonEnd(old: readonly string[], current: readonly string[]): [number, number] {
  let [oldEnd, newEnd] = [old.length, current.length];
  while (oldEnd > 0 && newEnd > 0 && old[oldEnd - 1] === current[newEnd - 1]) {
    oldEnd -= 1;
    newEnd -= 1;
  }
  return [oldEnd, newEnd];
}

/**
 * The lines of a change, up to where both sides are alike again. Empty if that comes only after the given
 * lines.
 */
function nextChange(oldLines: string[], newLines: string[], isRest: boolean): string[] {
  const lines: string[] = [];
  let alike = 0;
  for (const line of changedLines(oldLines, newLines)) {
    lines.push(line);
    alike = line.startsWith('  ') ? alike + 1 : 0;
    if (alike === CONTEXT_LINES) return lines;
  }
  // The lines behind the last common one may have their equals further on, so they aren't told yet.
  const isTold = isRest || oldLines.length === 0 || newLines.length === 0;
  return isTold ? lines : lines.slice(0, lines.findLastIndex((line) => line.startsWith('  ')) + 1);
}

function* changedLines(oldLines: string[], newLines: string[]): Generator<string> {
  const common = commonLengths(oldLines, newLines);
  let [i, j] = [0, 0];
  while (i < oldLines.length || j < newLines.length) {
    const [oldLine, newLine] = [oldLines[i], newLines[j]];
    if (oldLine !== undefined && oldLine === newLine) {
      yield `  ${oldLine}`;
      i += 1;
      j += 1;
    } else if (newLine !== undefined && (oldLine === undefined || common(i, j + 1) >= common(i + 1, j))) {
      yield `+ ${newLine}`;
      j += 1;
    } else {
      yield `- ${oldLine}`;
      i += 1;
    }
  }
}

/** How many lines both have in common, in the same order, from line i of the one and line j of the other on. */
function commonLengths(oldLines: string[], newLines: string[]): (i: number, j: number) => number {
  const width = newLines.length + 1;
  const lengths = new Uint16Array((oldLines.length + 1) * width);
  const at = (i: number, j: number) => lengths[i * width + j] ?? 0;
  for (let i = oldLines.length - 1; i >= 0; i -= 1)
    for (let j = newLines.length - 1; j >= 0; j -= 1)
      lengths[i * width + j] =
        oldLines[i] === newLines[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
  return at;
}

/**
 * Collects the lines of the result. Of equal lines it keeps only those beside a difference, and counts the
 * others.
 */
class ToldLines {
  private readonly lines: string[] = [];
  private chars = 0;
  /** The equal lines since the last difference, without those that are too far from any. */
  private alike: string[] = [];
  private count = 0;

  get isFull(): boolean {
    return this.chars > MAX_DIFF_CHARS;
  }

  get text(): string {
    const end = this.lines.length > 0 ? this.alike.slice(0, CONTEXT_LINES) : [];
    const rest = this.count - end.length;
    const lines = [...this.lines, ...end, ...(rest > 0 ? [tellAlike(rest)] : [])];
    return lines.join('\n').slice(0, MAX_DIFF_CHARS);
  }

  add(line: string): void {
    if (line.startsWith('  ')) {
      this.count += 1;
      this.alike.push(line);
      if (this.alike.length > 2 * CONTEXT_LINES) this.alike.splice(CONTEXT_LINES, 1);
      return;
    }
    const start = this.lines.length > 0 ? this.alike.slice(0, -CONTEXT_LINES) : [];
    const end = this.alike.slice(-CONTEXT_LINES);
    const left = this.count - start.length - end.length;
    this.tell([...start, ...(left > 0 ? [tellAlike(left)] : []), ...end, line]);
    this.alike = [];
    this.count = 0;
  }

  private tell(lines: string[]): void {
    this.lines.push(...lines);
    for (const { length } of lines) this.chars += length + 1;
  }
}

const tellAlike = (count: number) => `… ${say('AGENT_LINES_ALIKE', { count })}`;
