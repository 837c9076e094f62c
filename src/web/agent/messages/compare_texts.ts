/** Some lines in a row that stay, go or come, each with its sign ahead; of many that stay only how many they are. */
export type ComparedPart =
  { kind: 'same' | 'removed' | 'added'; text: string } | { kind: 'left out'; lines: number };

/** Lines around a change that say where it is. */
const CONTEXT = 3;

/** Pairs of lines that are compared; of more the whole middle is shown as gone and come anew. */
const MAX_PAIRS = 16_000_000;

/** The difference of two texts by lines. */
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

/** Before the first change and after the last one nothing leads to another. */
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
  /** Where what hasn't been shown yet begins. */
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

/** The most lines that both have in the same order: where each run begins in the one and in the other, and its length. */
function commonRuns(old: string[], fresh: string[]): [at: number, place: number, count: number][] {
  if (old.length * fresh.length > MAX_PAIRS) return [];
  const width = fresh.length + 1;
  /** How many lines the rests from each pair of places on have in common. */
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
