/*
 * Runs the queue storage against a real database file in a user data folder that is opened before
 * each test and closed after it. Most tests save through the rows that openQueue gives, then open
 * the queue again and compare what comes back. Others damage the stored data first, or kill a
 * separate writing process, to see what survives.
 */
import { spawn } from 'node:child_process';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { until } from '../../../test/peers/until';
import { common, requireHandle } from '../../common/common';
import { emptyLog } from '../database/log';
import { transferDatabase } from '../database/transfers';
import { openQueue, QUEUE_BYTES, type QueueFormat, QueueLimitError, readAhead } from './task_rows';

interface Task {
  taskId: string;
  path?: string;
}
interface State {
  schemaVersion: number;
  revision: number;
  sources: string[];
  tasks: Task[];
}

const FORMAT: QueueFormat<State, Task> = {
  name: 'sftpTransfer',
  settings: 'sources',
  tasks: 'tasks',
  idOf: (task) => task.taskId,
  taskBytes: QUEUE_BYTES / 2,
  empty: { schemaVersion: 1, revision: 0, sources: [], tasks: [] },
  parseTask: (record) => record as Task,
  parse(document) {
    const state = document as State;
    // Exactly four members are allowed, so one extra member is enough to make a document count as
    // damaged.
    if (Object.keys(state).length !== 4 || state.schemaVersion !== 1) throw new Error('damaged');
    return state;
  },
};

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

/** Opens the queue as the next start of the program does. */
function reopen() {
  // Without closing and clearing the shared connection, the next openQueue would go on with the
  // open one instead of starting from the file.
  common.transferDataSource?.$client.close();
  common.transferDataSource = null;
  return openQueue(FORMAT);
}

test('a queue comes back with its last settings, and its tasks in the order in which they came', () => {
  const { state, rows } = openQueue(FORMAT);
  expect(state).toEqual(FORMAT.empty);
  rows.save({ revision: 3, settings: ['界'], changed: [{ taskId: 'a' }, { taskId: 'b' }, { taskId: 'c' }] });
  // Leaves out the settings, so those of revision 3 must survive. `a` is replaced in its old
  // place, `d` goes last and `b` disappears.
  rows.save({ revision: 5, changed: [{ taskId: 'd' }, { taskId: 'a', path: '/界' }], removed: ['b'] });
  // The second queue uses the id `a` too, which must not touch the first queue's `a`: rows are
  // told apart by queue and id together.
  const other = openQueue({ ...FORMAT, name: 'localTransfer' });
  other.rows.save({ revision: 1, changed: [{ taskId: 'a' }] });
  const tasks = [{ taskId: 'a', path: '/界' }, { taskId: 'c' }, { taskId: 'd' }];
  expect(reopen().state).toEqual({ schemaVersion: 1, revision: 5, sources: ['界'], tasks });
});

test('a long queue is read little by little, and whoever opens it in between gets all of it', async () => {
  const changed = Array.from({ length: 1000 }, (_, at) => ({ taskId: `${at}` }));
  openQueue(FORMAT).rows.save({ revision: 1, settings: [], changed });
  const parsed: unknown[] = [];
  const parseTask = (record: unknown) => {
    parsed.push(record);
    // Opens the queue halfway through, as soon as readAhead lets other work run between two parts
    // of 20 tasks.
    if (parsed.length === 500) setImmediate(() => opened.push(openQueue(format).state.tasks));
    return record as Task;
  };
  const format = { ...FORMAT, parseTask };
  const opened: Task[][] = [];
  await readAhead(format);
  await until(() => expect(opened).toEqual([changed]));
  // No record is parsed twice: openQueue takes over the tasks read so far and reads only the rest,
  // and readAhead stops once its entry is gone.
  expect(parsed).toEqual(changed);
});

test('a queue takes eight mebibytes to the byte; what goes beyond is refused and changes nothing', () => {
  const { rows } = openQueue(FORMAT);
  rows.save({ revision: 1, settings: ['界'], changed: [{ taskId: 'old' }, { taskId: 'a' }] });
  // The JSON around a path takes 24 bytes, so `a` stays 76 bytes below the limit for one task. The
  // 1024 bytes of `c` are needed to keep `b` below that limit as well; otherwise `b` would be
  // refused for its own length before the queue is full.
  const fill = (length: number) => ({
    revision: 10,
    removed: ['old'],
    changed: [
      { taskId: 'a', path: 'x'.repeat(QUEUE_BYTES / 2 - 100) },
      { taskId: 'c', path: 'x'.repeat(1000) },
      { taskId: 'b', path: 'x'.repeat(length) },
    ],
  });
  // bytesAfter only weighs the change and stores nothing. The difference is the path length for
  // `b` that fills the queue exactly.
  const room = QUEUE_BYTES - rows.bytesAfter(fill(0));
  expect(() => rows.save(fill(room + 1))).toThrow(QueueLimitError);
  // Here the whole would fit, but the one record is 24 bytes longer than half the queue, so the
  // limit for a single task refuses it.
  expect(() =>
    rows.save({ revision: 2, changed: [{ taskId: 'c', path: 'x'.repeat(QUEUE_BYTES / 2) }] }),
  ).toThrow(QueueLimitError);
  expect(reopen().state.tasks).toEqual([{ taskId: 'old' }, { taskId: 'a' }]);
  const next = reopen();
  next.rows.save(fill(room));
  // The size is summed up from parts while saving; this compares the sum with the real length of
  // the whole document.
  expect(Buffer.byteLength(JSON.stringify(reopen().state))).toBe(QUEUE_BYTES);
  // These settings take 9 bytes where `["界"]` took 7, so the full queue is now 2 bytes too long
  // and is refused on reading.
  transferDatabase().$client.exec("UPDATE transfer_queues SET settings = '[1, 2, 3]'");
  expect(() => openQueue(FORMAT)).toThrow(QueueLimitError);
});

test('what an earlier version left is taken over once', () => {
  const device = requireHandle('deviceStore');
  const earlier = {
    schemaVersion: 1,
    revision: 7,
    sources: ['s'],
    tasks: [{ taskId: 'b' }, { taskId: 'a' }],
  };
  device.set('sftpTransfer', { ...earlier, later: true });
  expect(() => openQueue(FORMAT)).toThrow('damaged');
  // The device's document is deleted only after parsing and saving have succeeded, so a refused
  // one stays as it was.
  expect(device.get('sftpTransfer')).toEqual({ ...earlier, later: true });

  device.set('sftpTransfer', earlier);
  const { state, rows } = openQueue(FORMAT);
  expect(state).toEqual(earlier);
  expect(device.has('sftpTransfer')).toBe(false);
  rows.save({ revision: 8, removed: ['a', 'b'] });
  // The emptied queue still has its own row with revision 8. That row wins, and the tasks in the
  // device's document don't come back.
  device.set('sftpTransfer', earlier);
  expect(reopen().state).toMatchObject({ revision: 8, tasks: [] });
});

test.each([
  ['a later version', 'UPDATE transfer_queues SET schema_version = 2'],
  ['text that is no JSON', "UPDATE transfer_tasks SET record = '{'"],
  ['two ids', "UPDATE transfer_tasks SET task_id = 'x'"],
  ['tasks without their queue', 'DELETE FROM transfer_queues'],
])('%s: refused at every try, and nothing is written', (_, damage) => {
  openQueue(FORMAT).rows.save({ revision: 1, settings: [], changed: [{ taskId: 'a' }] });
  const { $client } = transferDatabase();
  $client.exec(damage);
  const before = $client.serialize();
  // The second try shows that a failure leaves nothing behind that would let the next one pass,
  // such as a queue taken for a new one.
  for (let attempt = 0; attempt < 2; attempt++) expect(() => openQueue(FORMAT)).toThrow();
  expect($client.serialize()).toEqual(before);
});

test('a file that is no database keeps its bytes', () => {
  const file = join(handles.userData, 'db/transfers.db');
  writeFileSync(file, 'no database, but perhaps somebody can mend it'.repeat(100));
  const before = readFileSync(file);
  expect(() => openQueue(FORMAT)).toThrow();
  expect(readFileSync(file)).toEqual(before);
});

test('the log is emptied into the file from a thread of its own', async () => {
  const { rows } = openQueue(FORMAT);
  rows.save({ revision: 1, changed: [{ taskId: 'a', path: 'x'.repeat(1_000_000) }] });
  const file = join(handles.userData, 'db/transfers.db');
  // The record of a million characters is still in the log, so the database file itself has hardly
  // grown.
  expect(statSync(file).size).toBeLessThan(100_000);
  await emptyLog(file);
  expect(statSync(file).size).toBeGreaterThan(1_000_000);
});

test('a program that is killed loses nothing that it has stored, and leaves no change half done', async () => {
  const writer = join(import.meta.env.VITE_THREADS, 'row_writer.cjs');
  const env = { ...process.env, USER_DATA: handles.userData };
  const program = spawn(process.execPath, [writer], { env });
  // Listens before the kill, and for `close` rather than `exit`, so that all output has arrived by
  // the time it is read.
  const ended = new Promise((done) => program.once('close', done));
  let output = '';
  program.stdout.on('data', (text) => {
    output += text;
    // A chunk may end within a number. The part read then is smaller than the whole, which at most
    // delays the kill.
    if (Number(output.trim().split('\n').at(-1)) > 100) program.kill('SIGKILL');
  });
  await ended;
  expect(program.signalCode).toBe('SIGKILL');

  const { revision, tasks } = openQueue(FORMAT).state;
  // What follows the last line break is empty or a number cut short, so the last whole line is the
  // second from the end. The stored revision may be higher, as the kill can fall between storing
  // and printing.
  expect(revision).toBeGreaterThanOrEqual(Number(output.split('\n').at(-2)));
  // Both tasks must carry the queue's own revision; a change stored by half would leave them
  // different.
  expect(tasks).toMatchObject([{ revision }, { revision }]);
});
