import { and, asc, eq, gt, sql } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { inSlices } from '../../common/slices';
import { TransferQueue, TransferTask } from '../../entity/transfer';
import type { AppDatabase } from '../database/open';
import { emptyLogLater, transferDatabase } from '../database/transfers';

/** The longest document that a queue may make up, as JSON text. */
export const QUEUE_BYTES = 8 * 1024 * 1024;

const READ_AT_ONCE = 20;

type Document = Record<string, unknown>;

/**
 * How a queue of transfers reads as one document, which has a `schemaVersion`, a `revision`, the queue's
 * settings and its tasks.
 */
export interface QueueFormat<State, Task> {
  /** The queue's name. Earlier versions kept the queue in the device's document, in a member of this name. */
  name: string;
  /** The names of the members for the settings and for the tasks. */
  settings: string;
  tasks: string;
  idOf(task: Task): string;
  /** The longest text that one task may have; without it only the whole is limited. */
  taskBytes?: number;
  /** A queue that was never used. */
  empty: State;
  /** Reads one task alone, as it was stored. */
  parseTask(record: unknown): Task;
  /**
   * Reads the whole document. Fails on anything that is missing, unknown or contradictory. Each task goes
   * through the given function.
   */
  parse(document: unknown, parseTask: (record: unknown) => Task): State;
}

export interface QueueChange<Task> {
  revision: number;
  /** The new settings; missing while they stay as they are. */
  settings?: unknown;
  /** New tasks go last, the others keep their place. */
  changed?: Task[];
  /** The ids of the tasks that go. */
  removed?: string[];
}

/** The queue, or one task, would get longer than it may be. Nothing of the change is stored. */
export class QueueLimitError extends Error {}

/** The tasks that `readAhead` has read, by the queue's name. */
const readBefore = new Map<string, StoredTasks<unknown>>();

/**
 * Reads the tasks of a queue little by little: thousands at once would hold up every terminal's keys. Call
 * this before the first `openQueue`, which takes what has been read by then.
 */
export async function readAhead<State, Task>(format: QueueFormat<State, Task>): Promise<void> {
  const stored = new StoredTasks(format);
  readBefore.set(format.name, stored);
  try {
    const database = transferDatabase();
    await inSlices(() => readBefore.get(format.name) === stored && stored.read(database, READ_AT_ONCE));
  } catch {
    // `openQueue` meets the same failure, and reports it.
    readBefore.delete(format.name);
  }
}

/**
 * Opens a queue as it was left. A queue that can't be read fails at every try and stays as it is: nobody gets
 * its rows, so nobody writes over them.
 */
export function openQueue<State extends object, Task>(
  format: QueueFormat<State, Task>,
): { state: State; rows: TaskRows<Task> } {
  const rows = new TaskRows(transferDatabase(), format);
  const stored = rows.read();
  // Each task has been parsed when its row was read.
  if (stored) return { state: format.parse(stored, (task) => task as Task), rows };

  const device = requireHandle('deviceStore');
  const earlier = device.get(format.name);
  const state = earlier === undefined ? format.empty : format.parse(earlier, format.parseTask);
  const { revision, [format.settings]: settings, [format.tasks]: tasks } = state as Document;
  rows.save({ revision: Number(revision), settings, changed: tasks as Task[] });
  // In the device's document, the queue would be written once more with every other change.
  device.delete(format.name);
  return { state, rows };
}

/** The tasks of one queue as far as they have been read, in the order in which they came. */
class StoredTasks<Task> {
  readonly tasks: Task[] = [];
  /** The length of each task's text in bytes, by the task's id. */
  readonly sizes = new Map<string, number>();
  private last = 0;

  constructor(private readonly format: QueueFormat<unknown, Task>) {}

  /** Reads the next tasks, or all that are left, and says whether there may be more. */
  read(database: AppDatabase, atMost = Number.MAX_SAFE_INTEGER): boolean {
    const { name, idOf, parseTask } = this.format;
    const { position, queue } = TransferTask;
    const rows = database
      .select()
      .from(TransferTask)
      // The plus keeps SQLite from sorting all tasks of the queue for each part.
      .where(and(sql`+${queue} = ${name}`, gt(position, this.last)))
      .orderBy(asc(position))
      .limit(atMost)
      .all();
    for (const row of rows) {
      const task = parseTask(JSON.parse(row.record));
      // With another id, the task's next change would add it a second time.
      if (idOf(task) !== row.taskId) throw new Error(`A task of ${name} stands under another one's id.`);
      this.tasks.push(task);
      this.sizes.set(row.taskId, Buffer.byteLength(row.record));
      this.last = row.position;
    }
    return rows.length === atMost;
  }
}

/**
 * The tasks of one queue, each in a row of its own, so that a change costs the same however many there are.
 */
export class TaskRows<Task> {
  /** The length of each task's text in bytes, by the task's id. */
  private readonly sizes = new Map<string, number>();
  private tasksSize = 0;
  private settingsSize = 0;
  /** Prepared once: with thousands of rows, preparing a statement takes longer than running it. */
  private readonly putTask;

  constructor(
    private readonly database: AppDatabase,
    private readonly format: QueueFormat<unknown, Task>,
  ) {
    this.putTask = database
      .insert(TransferTask)
      .values({ queue: format.name, taskId: sql.placeholder('taskId'), record: sql.placeholder('record') })
      .onConflictDoUpdate({
        target: [TransferTask.queue, TransferTask.taskId],
        set: { record: sql`excluded.record` },
      })
      .prepare();
  }

  /** Gives the document as it is stored; undefined while there is none. */
  read(): Document | undefined {
    const { name, settings, tasks } = this.format;
    const { database } = this;
    const queue = database.select().from(TransferQueue).where(eq(TransferQueue.name, name)).get();
    const stored = (readBefore.get(name) as StoredTasks<Task> | undefined) ?? new StoredTasks(this.format);
    readBefore.delete(name);
    stored.read(database);
    if (!queue && stored.tasks.length === 0) return undefined;
    if (!queue) throw new Error(`The tasks of ${name} have lost their queue.`);
    this.settingsSize = Buffer.byteLength(queue.settings);
    for (const [taskId, size] of stored.sizes) this.resize(taskId, size);
    const { schemaVersion, revision } = queue;
    if (this.bytesAfter({ revision }) > QUEUE_BYTES) throw new QueueLimitError(`${name} is too long.`);
    return { schemaVersion, revision, [settings]: JSON.parse(queue.settings), [tasks]: stored.tasks };
  }

  /** The length of one task's text. */
  bytesOf(taskId: string): number {
    return this.sizes.get(taskId) ?? 0;
  }

  /** The length that the whole document would have after a change. */
  bytesAfter(change: QueueChange<Task>): number {
    return this.weigh(change, this.textsOf(change));
  }

  /** Stores the whole change or, when it fails, nothing of it. */
  save(change: QueueChange<Task>): void {
    const { name, taskBytes = QUEUE_BYTES } = this.format;
    const { revision, removed = [] } = change;
    const texts = this.textsOf(change);
    const isTooLong = texts.tasks.some(({ record }) => Buffer.byteLength(record) > taskBytes);
    if (isTooLong || this.weigh(change, texts) > QUEUE_BYTES) throw new QueueLimitError(`${name} is full.`);
    this.database.transaction((tx) => {
      if (texts.settings === undefined) {
        tx.update(TransferQueue).set({ revision }).where(eq(TransferQueue.name, name)).run();
      } else {
        const queue = { name, schemaVersion: 1, revision, settings: texts.settings };
        tx.insert(TransferQueue)
          .values(queue)
          .onConflictDoUpdate({ target: TransferQueue.name, set: queue })
          .run();
      }
      for (const taskId of removed) {
        tx.delete(TransferTask)
          .where(and(eq(TransferTask.queue, name), eq(TransferTask.taskId, taskId)))
          .run();
      }
      for (const row of texts.tasks) this.putTask.run(row);
    });
    if (texts.settings !== undefined) this.settingsSize = Buffer.byteLength(texts.settings);
    for (const taskId of removed) this.resize(taskId, undefined);
    for (const { taskId, record } of texts.tasks) this.resize(taskId, Buffer.byteLength(record));
    emptyLogLater(this.database);
  }

  private textsOf({ settings, changed = [] }: QueueChange<Task>): Texts {
    return {
      settings: settings === undefined ? undefined : JSON.stringify(settings),
      tasks: changed.map((task) => ({ taskId: this.format.idOf(task), record: JSON.stringify(task) })),
    };
  }

  private weigh({ revision, removed = [] }: QueueChange<Task>, { settings, tasks }: Texts): number {
    const frame = { schemaVersion: 1, revision, [this.format.settings]: null, [this.format.tasks]: [] };
    const settingsSize = settings === undefined ? this.settingsSize : Buffer.byteLength(settings);
    const replaced = [...removed, ...tasks.map(({ taskId }) => taskId)].filter((id) => this.sizes.has(id));
    const count = this.sizes.size - replaced.length + tasks.length;
    const tasksSize =
      this.tasksSize -
      replaced.reduce((sum, id) => sum + this.bytesOf(id), 0) +
      tasks.reduce((sum, { record }) => sum + Buffer.byteLength(record), 0);
    const commas = Math.max(0, count - 1);
    return JSON.stringify(frame).length - 'null'.length + settingsSize + tasksSize + commas;
  }

  private resize(taskId: string, size: number | undefined): void {
    this.tasksSize += (size ?? 0) - this.bytesOf(taskId);
    if (size === undefined) this.sizes.delete(taskId);
    else this.sizes.set(taskId, size);
  }
}

interface Texts {
  settings: string | undefined;
  tasks: { taskId: string; record: string }[];
}
