/*
 * Checks the Linux reader of a shell's folder against a simulated kernel, so no real shell is
 * started. `linux` builds a reader around one mutable object of answers, which is asked anew at
 * each call, while the start time is noted just once, at creation. So the first stat line goes in
 * as the argument of `linux`, and later ones by changing `answers`.
 */
import { expect, test } from 'vitest';
import { createLocalProcessCwdReader } from './cwd';

const PID = 500;
/** The kernel's line about the process, with a program name that looks like further fields. */
const stat = (session: number, foreground: number, start: number, name = 'a) S 1 2 (中') =>
  `${PID} (${name}) S 1 ${PID} ${session} 34816 ${foreground} 0${' 0'.repeat(12)} ${start} 0 0\n`;
const IDLE = stat(PID, PID, 7000);

/** A kernel whose answers a test can change at any moment. */
function linux(firstStat = IDLE) {
  const answers = { stat: firstStat, directory: '/中 文', children: false, same: true, alive: true };
  const reader = createLocalProcessCwdReader(PID, () => answers.alive, {
    readProcessStat: async () => answers.stat,
    readDirectory: async () => answers.directory,
    hasChildProcesses: async () => answers.children,
    sameDirectory: async () => answers.same,
  });
  return { answers, reader };
}

// Each case changes one answer of an idle shell; a start time of 7001, for example, no longer
// equals the noted 7000. The folder must be told again after the change is undone, so a refusal
// isn't permanent.
test.each<[string, Partial<ReturnType<typeof linux>['answers']>]>([
  ['the id belongs to a later process', { stat: stat(PID, PID, 7001) }],
  ['the shell leads no session', { stat: stat(499, PID, 7000) }],
  ['another program is in the foreground', { stat: stat(PID, 501, 7000) }],
  ['the shell has a child', { children: true }],
  ['the folder has gone or is another one here', { same: false }],
  ['the folder has no full path', { directory: 'a' }],
])('no answer while %s', async (_, change) => {
  const { answers, reader } = linux();
  expect(await reader()).toBe('/中 文');
  const before = { ...answers };
  Object.assign(answers, change);
  expect(await reader()).toBeNull();
  Object.assign(answers, before);
  expect(await reader()).toBe('/中 文');
});

test('no answer once the shell has made way for another program', async () => {
  const { answers, reader } = linux(stat(PID, PID, 7000, 'bash'));
  expect(await reader()).toBe('/中 文');
  // `exec` keeps the id, the session and the start time, so only the name gives the change away.
  // The read before this is needed, since it makes the reader remember that it has seen a shell.
  answers.stat = stat(PID, PID, 7000, 'sleep');
  expect(await reader()).toBeNull();
});

test('a shell that was not recognised at its start is never read', async () => {
  const { answers, reader } = linux('damaged');
  expect(await reader()).toBeNull();
  // A good line comes too late: the start time was noted as null, and it isn't asked for again.
  answers.stat = IDLE;
  expect(await reader()).toBeNull();
});
