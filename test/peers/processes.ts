import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { readProcessStat } from '../../src/local/proc_stat';

/** Which of the processes still run. One that has ended and is not yet cleared away doesn't. */
export const alive = (pids: number[]) =>
  pids.filter((pid) => /[^ZX]/.test(readProcessStat(pid)?.state ?? ''));

/**
 * For processes that run now: tells later which of them still do. A busy machine gives all its process numbers out anew
 * within a minute, so another one can have the number of one that has ended.
 */
export function follow(pids: number[]): () => number[] {
  const startOf = (pid: number) => readProcessStat(pid)?.startTicks;
  const starts = new Map(pids.map((pid) => [pid, startOf(pid)]));
  return () => alive(pids).filter((pid) => startOf(pid) === starts.get(pid));
}

/** The processes of the helper program that this test file has started, in the order of their starts. */
export function ownHelpers(): number[] {
  const children = readdirSync('/proc').flatMap((name) => {
    const pid = Number(name);
    const stat = readProcessStat(pid);
    const isOurs = stat?.parent === String(process.pid) && stat.name === 'kv-term-helper';
    return isOurs ? { pid, start: Number(stat.startTicks) } : [];
  });
  // Their numbers begin anew now and then.
  return children.sort((a, b) => a.start - b.start).map(({ pid }) => pid);
}

/** So long that no test waits for it, and nobody else on this machine sleeps exactly as long. */
export const longSleep = () => `sleep ${(900 + Math.random()).toFixed(9)}`;

/** The commands of this machine that have the text in them. */
export const commandsWith = (text: string) =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter((command) => command.includes(text));

/** In which also a busy machine has started what a command leaves. */
export const STARTED_MS = 10_000;

/** For a shell: starts three processes that would live on, and tells their ids when each has written its own. */
export const leaves = (start: string) =>
  `ids=$(mktemp); for i in 1 2 3; do ${start}; done
  until [ "$(wc -l < $ids)" -eq 3 ]; do sleep 0.01; done; cat $ids; rm $ids;`;

/** Neither a parent nor a session leads to them, and they are deaf to whatever can be refused. */
export const LEAVES_OUTSIDERS = leaves(
  `(setsid sh -c 'trap "" TERM HUP; echo $$ >> '$ids'; while :; do sleep 1; done' &)`,
);
