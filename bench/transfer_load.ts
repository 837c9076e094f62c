/**
 * Runs inside the program's main process, as transfers would: with 8 MB of them stored, the signal SIGUSR2
 * starts ten changes a second, and the next one ends them.
 */
import { join } from 'node:path';
import { JsonStore } from '../src/class/storage/json_store';
import { openQueue, type TaskRows } from '../src/class/storage/task_rows';
import { common } from '../src/common/common';
import type { Shell } from '../src/shell/types';

const TASKS = 600;
const TASK_BYTES = 13_000;

interface Task {
  taskId: string;
  text: string;
}

const userData = process.argv.find((one) => one.startsWith('--data-dir='))?.slice('--data-dir='.length);
if (userData) {
  let rows: TaskRows<Task> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let revision = 0;
  const taskAt = (at: number): Task => ({ taskId: `${at}`, text: `${revision}`.padEnd(TASK_BYTES, 'x') });
  const change = () => {
    revision += 1;
    rows?.save({ revision, changed: [taskAt(revision % TASKS)] });
  };
  process.on('SIGUSR2', () => {
    rows ??= fill(
      userData,
      Array.from({ length: TASKS }, (_, at) => taskAt(at)),
    );
    clearInterval(timer);
    timer = timer ? undefined : setInterval(change, 100);
  });
}

function fill(folder: string, changed: Task[]): TaskRows<Task> {
  // A bundle of its own, so the program's handles are not the ones that this module sees.
  common.shell = { facts: { userData: folder } } as Shell;
  common.deviceStore = new JsonStore({ file: join(folder, 'bench-state.json'), defaults: {} });
  const { rows } = openQueue<object, Task>({
    name: 'bench',
    settings: 'settings',
    tasks: 'tasks',
    idOf: (task) => task.taskId,
    empty: { revision: 0, settings: {}, tasks: [] },
    parse: (document) => document as object,
  });
  rows.save({ revision: 0, changed });
  return rows;
}
