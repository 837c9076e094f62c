/**
 * Shortens a tool's result that is longer than a conversation has room for. The result keeps its form: long
 * texts and lists in it lose their middle, since a log tells the most at its end and a listing at its
 * beginning.
 */
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';

/** Longest result, in characters of JSON. A page of a file fits in, and so do most logs. */
export const MAX_RESULT_CHARS = 24_000;

/** Says how much is missing. `before` is what stands ahead of the gap, as in the JSON of the whole value. */
export type TellGap = (count: number, unit: 'lines' | 'items', before: string) => string;

export const tellMissing = (count: number, unit: 'lines' | 'items'): string =>
  say(unit === 'lines' ? 'LINES_LEFT_OUT' : 'ITEMS_LEFT_OUT', { count });

/** Room for the text that stands in a gap. A text that is little longer stays whole. */
const GAP_CHARS = 80;

const lengthOf = (value: unknown): number => JSON.stringify(value)?.length ?? 0;

export function fitJson(value: unknown, maxChars: number, tellGap: TellGap): unknown {
  if (lengthOf(value) <= maxChars) return value;
  if (typeof value === 'string') return fitText(value, maxChars, tellGap);
  if (Array.isArray(value)) return fitList(value, maxChars, tellGap);
  return isPlainRecord(value) ? fitMembers(value, maxChars, tellGap) : value;
}

/** Short members stay whole, and all others share the rest of the room. */
function fitMembers(value: Record<string, unknown>, maxChars: number, tellGap: TellGap) {
  const members = Object.entries(value).map(([name, member]) => ({ name, length: lengthOf(member) }));
  const room = new Map<string, number>();
  let rest = maxChars - members.reduce((sum, { name }) => sum + name.length + 4, 2);
  members
    .toSorted((one, other) => one.length - other.length)
    .forEach(({ name, length }, at) => {
      const taken = Math.min(length, Math.max(0, Math.floor(rest / (members.length - at))));
      room.set(name, taken);
      rest -= taken;
    });
  return Object.fromEntries(
    members.map(({ name }) => [name, fitJson(value[name], room.get(name) ?? 0, tellGap)]),
  );
}

function fitList(list: readonly unknown[], maxChars: number, tellGap: TellGap): unknown[] {
  const half = (maxChars - GAP_CHARS) / 2;
  const countFitting = (items: readonly unknown[]) => {
    let length = 0;
    const end = items.findIndex((item) => {
      length += lengthOf(item) + 1;
      return length > half;
    });
    return Math.max(end, 0);
  };
  const first = list.slice(0, countFitting(list));
  const last = list.slice(list.length - countFitting(list.toReversed()));
  // When not even the first item fits, a part of it is given.
  if (first.length === 0 && last.length === 0)
    return [fitJson(list[0], Math.max(half, 0), tellGap), tellGap(list.length - 1, 'items', '')];
  const before = JSON.stringify(first).slice(0, -1);
  return [...first, tellGap(list.length - first.length - last.length, 'items', before), ...last];
}

function fitText(text: string, maxChars: number, tellGap: TellGap): string {
  if (text.length < 2 * GAP_CHARS) return text;
  const perCharacter = lengthOf(text) / text.length;
  let half = Math.floor((maxChars - GAP_CHARS) / perCharacter / 2);
  for (;;) {
    const fitted = cutMiddle(text, Math.max(half, 0), tellGap);
    if (half <= 0 || lengthOf(fitted) <= maxChars) return fitted;
    // The ends of the text can have more characters with an escape than its middle, so less of them fits.
    half = Math.floor(half * 0.9);
  }
}

/**
 * The line for a gap that a command's output had before. That part was never kept, so the line stays beside
 * the new gap, whose lines can still be read.
 */
const LOST_BEFORE = /^\[\.\.\. .* \.\.\.\]$/m;

/** Cuts at the ends of lines when these are near. */
function cutMiddle(text: string, half: number, tellGap: TellGap): string {
  const lineEnd = text.lastIndexOf('\n', half - 1) + 1;
  const end = lineEnd > half * 0.8 ? lineEnd : half;
  const lineStart = text.indexOf('\n', text.length - half) + 1;
  const start = lineStart > 0 && text.length - lineStart > half * 0.8 ? lineStart : text.length - half;
  const head = text.slice(0, end);
  const middle = text.slice(end, start);
  const lines = middle.split('\n').length - 1;
  const lost = LOST_BEFORE.exec(middle);
  const gap = tellGap(Math.max(lines, 1), 'lines', JSON.stringify(head).slice(1, -1));
  return `${head}${head.endsWith('\n') ? '' : '\n'}${gap}\n${lost ? `${lost[0]}\n` : ''}${text.slice(start)}`;
}
