/** One line of a comparison: what we take, what the other takes, and how the two stand to each other. */
export function compare(name: string, ours: number[], theirs: number[], goal: number | string): void {
  const [mine, other] = [median(ours), median(theirs)];
  const ratio = (mine / other).toFixed(2);
  console.log(`${name}: ${Math.round(mine)} ms to ${Math.round(other)} ms, ${ratio} times (goal: ${goal})`);
}

/** Twenty keys come one after the other, and a person notices the slowest of them. */
export function compareSlowest(name: string, ours: number[], theirs: number[], goal: number | string): void {
  const slowest = (all: number[]) => [
    all.toSorted((a, b) => a - b)[Math.floor(0.95 * all.length)] ?? Number.NaN,
  ];
  compare(`${name}, 95th percentile`, slowest(ours), slowest(theirs), goal);
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}
