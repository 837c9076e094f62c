/**
 * A run of lines that are the same in both texts, removed or added, each with its sign in front. Of many
 * lines that are the same, only the number is given.
 */
export type ComparedPart =
  { kind: 'same' | 'removed' | 'added'; text: string } | { kind: 'left out'; lines: number };

/** How many unchanged lines are shown around a change. */
const CONTEXT = 3;

/**
 * The most pairs of lines that are compared. Beyond that, everything between the first and the last
 * difference is shown as removed and added.
 */
const MAX_PAIRS = 16_000_000;

/** Compares two texts line by line. */
export function compareTexts(before: string, after: string): ComparedPart[] {
  const [old, fresh] = [linesOf(before), linesOf(after)];
  if (before === after) return [{ kind: 'left out', lines: old.length }];
  const shorter = Math.min(old.length, fresh.length);
  let start = 0;
  while (start < shorter && old[start] === fresh[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === fresh.at(-1 - end)) end++;
  return [
    ...staying(old.slice(0, start), { isFirst: true }),
    ...compareLines(old.slice(start, old.length - end), fresh.slice(start, fresh.length - end)),
    ...staying(old.slice(old.length - end), { isLast: true }),
  ].filter((one) => one.kind === 'left out' || one.text !== '');
}

/**
 * Shortens a run of unchanged lines to those next to a change. Before the first change and after the last
 * one, only one side has such lines.
 */
function staying(lines: string[], { isFirst = false, isLast = false } = {}): ComparedPart[] {
  const from = isFirst ? 0 : CONTEXT;
  const to = lines.length - (isLast ? 0 : CONTEXT);
  if (to - from < 2) return [part('same', lines)];
  return [
    part('same', lines.slice(0, from)),
    { kind: 'left out', lines: to - from },
    part('same', lines.slice(to)),
  ];
}

function compareLines(old: string[], fresh: string[]): ComparedPart[] {
  const parts: ComparedPart[] = [];
  /** The first lines of both texts that haven't been shown yet. */
  let [from, to] = [0, 0];
  const showUntil = (oldEnd: number, freshEnd: number) => {
    parts.push(part('removed', old.slice(from, oldEnd)), part('added', fresh.slice(to, freshEnd)));
  };
  for (const [at, place, count] of commonRuns(old, fresh)) {
    showUntil(at, place);
    parts.push(...staying(old.slice(at, at + count)));
    [from, to] = [at + count, place + count];
  }
  showUntil(old.length, fresh.length);
  return parts;
}

/**
 * Finds the longest sequence of lines that both texts have in the same order. For each run of it, the result
 * has the start in the old text, the start in the new one, and the length.
 */
function commonRuns(old: string[], fresh: string[]): [at: number, place: number, count: number][] {
  if (old.length * fresh.length > MAX_PAIRS) return [];
  const width = fresh.length + 1;
  /** For each pair of positions: how many lines the two texts have in common from there on. */
  const common = new Uint16Array((old.length + 1) * width);
  const commonFrom = (at: number, place: number) => common[at * width + place] ?? 0;
  for (let at = old.length - 1; at >= 0; at--)
    for (let place = fresh.length - 1; place >= 0; place--)
      common[at * width + place] =
        old[at] === fresh[place]
          ? commonFrom(at + 1, place + 1) + 1
          : Math.max(commonFrom(at + 1, place), commonFrom(at, place + 1));
  const runs: [number, number, number][] = [];
  for (let at = 0, place = 0; at < old.length && place < fresh.length; ) {
    const last = runs.at(-1);
    if (old[at] === fresh[place]) {
      if (last && last[0] + last[2] === at && last[1] + last[2] === place) last[2] += 1;
      else runs.push([at, place, 1]);
      at += 1;
      place += 1;
    } else if (commonFrom(at + 1, place) >= commonFrom(at, place + 1)) at += 1;
    else place += 1;
  }
  return runs;
}

const SIGNS = { same: ' ', removed: '-', added: '+' };

const part = (kind: keyof typeof SIGNS, lines: string[]) => ({
  kind,
  text: lines.map((line) => `${SIGNS[kind]} ${line}`).join('\n'),
});

const linesOf = (text: string) => (text === '' ? [] : text.split('\n'));
