/** Changes a transfer queue as fast as it can, and says each revision that is stored, until it is killed. */
import { join } from 'node:path';
import { emptyLog } from '../../src/class/database/log';
import { transferDatabase } from '../../src/class/database/transfers';
import { JsonStore } from '../../src/class/storage/json_store';
import { openQueue } from '../../src/class/storage/task_rows';
import { common } from '../../src/common/common';
import type { Shell } from '../../src/shell/types';

const userData = process.env.USER_DATA ?? '';
// Only `facts.userData` is filled in; the cast hides that the rest of the shell is absent.
common.shell = { facts: { userData } } as Shell;
common.deviceStore = new JsonStore({ file: join(userData, 'device-state.json'), defaults: {} });

const { rows } = openQueue({
  name: 'sftpTransfer',
  settings: 'sources',
  tasks: 'tasks',
  idOf: (task: { taskId: string }) => task.taskId,
  empty: { schemaVersion: 1, revision: 0, sources: [], tasks: [] },
  parseTask: (record) => record as { taskId: string },
  parse: (document) => document as object,
});

/**
 * Both tasks carry the same revision, so a reader can tell after a kill whether they were stored
 * together. The number is printed only once `save` has returned without throwing.
 */
function write(revision: number): void {
  const changed = ['first', 'second'].map((taskId) => ({ taskId, revision, text: 'x'.repeat(20_000) }));
  rows.save({ revision, changed });
  process.stdout.write(`${revision}\n`);
  // Revisions 50, 100 and so on also start this, and the next write doesn't wait for it.
  if (revision % 50 === 0) void emptyLog(transferDatabase().$client.name);
  // A direct call would grow the stack without end and never let the event loop turn.
  setImmediate(write, revision + 1);
}
write(1);
