/*
 * Checks the macOS reader of a shell's folder against recorded text in the form of `ps` and `lsof`
 * output, so it needs no Mac. `mac` builds a reader whose system looks up `answers` at each call,
 * so a test can change the process list, the folder record or the inode between two reads. The
 * last test replaces `statDirectory` itself and uses a fake clock to play a disk that doesn't
 * answer.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createMacLocalProcessCwdReader, type MacProcessSystem } from './cwd_mac';

const PID = 500;
const START = 'Tue Sep 29 14:00:00 2026';
/**
 * The columns are id, parent, group, foreground group, state and start time. `shell` fills the
 * three in the middle for process 500, whose parent is process 1, so the idle shell has no child.
 */
const row = (shell: string) => `    1     0     1    -1 Ss   ${START}\n  ${PID}     1   ${shell} ${START}\n`;
const IDLE = row('500   500 S+  ');
/**
 * As lsof would write it: three escaped bytes make up the one character 中, and the doubled
 * backslash before `x41` stands for a plain backslash, so `\x41` must stay text and not become
 * "A".
 */
const NAME = '/\\xe4\\xb8\\xad \'"$(a)`b`\\\\x41%!';
const record = (fields: string) => `p${PID}\0\nfcwd\0tDIR\0${fields}\0\n`;
const RECORD = record(`D0x1000004\0i12345\0n${NAME}`);

/** A Mac whose answers a test can change at any moment. */
function mac() {
  const answers = { processes: IDLE, record: RECORD, inode: 12345n, alive: true };
  const system: MacProcessSystem = {
    readProcesses: async () => answers.processes,
    readDirectory: vi.fn(async () => answers.record),
    statDirectory: async () => ({ device: 0x1000004n, inode: answers.inode, isDirectory: true }),
  };
  return { answers, system, reader: createMacLocalProcessCwdReader(PID, () => answers.alive, system) };
}

afterEach(() => vi.useRealTimers());

test('any name comes back exactly', async () => {
  expect(await mac().reader()).toBe('/中 \'"$(a)`b`\\x41%!');
});

// Each case starts from a good answer, spoils one thing and then undoes it, so a refusal must not
// outlast its cause. The cut-off record lacks just its final line feed, and two records in a row
// are refused because their fields repeat.
test.each<[string, Partial<ReturnType<typeof mac>['answers']>]>([
  ['another program is in the foreground', { processes: row('500   700 S   ') }],
  ['the shell has a child', { processes: `${IDLE}  501   500   501   500 S    ${START}\n` }],
  ['the shell leads no group', { processes: row('499   500 S+  ') }],
  ['the shell is a zombie', { processes: row('500   500 Z+  ') }],
  ['the id belongs to a later process', { processes: IDLE.replaceAll('14:00:00', '14:00:01') }],
  ['the listing is damaged', { processes: `${IDLE}  501   500\n` }],
  ['the folder is another one here', { inode: 12346n }],
  ['the record is of another process', { record: RECORD.replace('p500', 'p501') }],
  ['there are two records', { record: RECORD + RECORD }],
  ['the record is cut off', { record: RECORD.slice(0, -1) }],
  ['the name holds a line feed', { record: record('D0x1\0i1\0n/a\\x0a') }],
  ['the name is no UTF-8', { record: record('D0x1000004\0i12345\0n/\\xff') }],
  ['the name holds an unknown escape', { record: record('D0x1000004\0i12345\0n/\\u0041') }],
])('no answer while %s', async (_, change) => {
  const { answers, reader } = mac();
  expect(await reader()).not.toBeNull();
  const before = { ...answers };
  Object.assign(answers, change);
  expect(await reader()).toBeNull();
  Object.assign(answers, before);
  expect(await reader()).not.toBeNull();
});

test('a shell that was not recognised at its start is never read', async () => {
  const { answers, system } = mac();
  answers.processes = 'damaged';
  // The reader made by `mac` has already asked for the process list, so a second one is created
  // after the damage. It notes no start time, and therefore never gets as far as the folder.
  const reader = createMacLocalProcessCwdReader(PID, () => true, system);
  expect(await reader()).toBeNull();
  answers.processes = IDLE;
  expect(await reader()).toBeNull();
  expect(system.readDirectory).not.toHaveBeenCalled();
});

test('a disk that hangs costs one read at a time', async () => {
  vi.useFakeTimers();
  const { system, reader } = mac();
  let answer = (_: { device: bigint; inode: bigint; isDirectory: boolean }) => {};
  system.statDirectory = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  const hanging = reader();
  expect(reader()).toBe(hanging);
  // This reaches the reader's time limit of 1500 ms. The result is then null, but the work still
  // waits for the disk, so the next call gets the same promise and starts no second lsof.
  await vi.advanceTimersByTimeAsync(1500);
  expect(await hanging).toBeNull();
  expect(await reader()).toBeNull();
  expect(system.readDirectory).toHaveBeenCalledTimes(1);

  answer({ device: 0x1000004n, inode: 12345n, isDirectory: true });
  system.statDirectory = async () => ({ device: 0x1000004n, inode: 12345n, isDirectory: true });
  // Lets the pending promise callbacks run, so that the reader sees the old work end and forgets
  // it. Without this, the next call could still get the old null.
  await vi.advanceTimersByTimeAsync(0);
  expect(await reader()).not.toBeNull();
});
