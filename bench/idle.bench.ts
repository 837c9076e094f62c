// What the program takes of a processor while nobody does anything, with a terminal open and without.
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { openTypedPane } from './typed_pane';

/** By then whatever rests is at rest. */
const SETTLING_MS = 15_000;
const WATCHING_MS = 20_000;
/** The processor's time is counted in hundredths of a second. */
const TICK_MS = 10;

const program = await startMeasuredProgram();
const empty = await shareOfProcessor();
const server = await startSshServer();
server.trustIn(program.dataDir);
await openTypedPane(program, server);
const open = await shareOfProcessor();
console.log(
  `At rest, of a processor: ${open.toFixed(2)} % with a terminal, ${empty.toFixed(2)} % without (goal: 0.5 more)`,
);
await program.stop();
await server.stop();

async function shareOfProcessor(): Promise<number> {
  await wait(SETTLING_MS);
  const before = processorTime();
  await wait(WATCHING_MS);
  return ((processorTime() - before) / WATCHING_MS) * 100;
}

/** Processor time of the program and all that it has started, in milliseconds. */
function processorTime(): number {
  const processes = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
        return [
          { pid: Number(pid), parent: Number(fields[1]), time: Number(fields[11]) + Number(fields[12]) },
        ];
      } catch {
        // It has ended meanwhile.
        return [];
      }
    });
  const timeOf = (parent: number): number =>
    processes
      .filter((one) => one.parent === parent)
      .reduce((sum, one) => sum + one.time + timeOf(one.pid), 0);
  const own = processes.find(({ pid }) => pid === program.process.pid)?.time ?? 0;
  return (own + timeOf(program.process.pid ?? -1)) * TICK_MS;
}
