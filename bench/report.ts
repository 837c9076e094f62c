/** One line of a comparison: what we take, what the other takes, and how the two stand to each other. */
export function compare(name: string, ours: number[], theirs: number[], goal: number | string): void {
  const [mine, other] = [median(ours), median(theirs)];
  const ratio = (mine / other).toFixed(2);
  console.log(`${name}: ${Math.round(mine)} ms to ${Math.round(other)} ms, ${ratio} times (goal: ${goal})`);
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
}
