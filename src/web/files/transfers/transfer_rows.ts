import { computed } from 'vue';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import type { LiveTask, TransferActionKey, TransferClient } from './transfer_client';

interface TransferRowAction {
  key: TransferActionKey;
  label: string;
  disabled: boolean;
  /** Whether the action is running. */
  pending: boolean;
}

/** The groups in the order of the list. */
export const TRANSFER_GROUPS = ['active', 'paused', 'attention', 'canceled', 'completed'] as const;
type TransferGroup = (typeof TRANSFER_GROUPS)[number];

type TransferStatus =
  | 'queued'
  | 'running'
  | 'paused'
  | 'completed'
  /** The transfer is done, except for some files. */
  | 'partial'
  | 'failed'
  | 'canceled'
  | 'unknown';

/** A file of a transfer that isn't simply done, and what became of it. */
export interface AffectedItem {
  itemId: string;
  status: string;
  statusText: string;
  sourcePath: string;
  targetPath: string;
  error: string | null;
}

/** A file that a transfer has left half written. */
export interface RetainedFile {
  path: string;
  /** Whether an earlier attempt left it. */
  previous: boolean;
}

/** What a row shows beyond its task. */
export interface RowSurroundings {
  pending: TransferActionKey | undefined;
  /** The error code of the task's last action. */
  errorCode: string | undefined;
  /** Whether something else is going on that allows no action. */
  isLocked: boolean;
}

type ListedTask = LiveTask & {
  /** Milliseconds since 1970. The newest task stands first. */
  createdAt: number;
};

/**
 * A transfer as the shared list draws it. A panel makes one for each of its thousands of tasks, though a page
 * shows only a few: so everything is worked out when it is read.
 */
export abstract class TransferTaskRow<
  Task extends ListedTask = ListedTask,
  Action extends TransferActionKey = 'clear',
> {
  abstract readonly status: TransferStatus;
  abstract readonly statusText: string;
  abstract readonly operationLabel: string;
  abstract readonly sourceSummary: string;
  abstract readonly targetSummary: string;
  abstract readonly isDirectory: boolean;
  abstract readonly sizeText: string;
  /** Percent; null for no bar. */
  abstract readonly progress: number | null;
  abstract readonly metricText: string | null;
  abstract readonly speedText: string | null;
  abstract readonly note: string | null;
  abstract readonly error: string | null;
  abstract readonly actionError: string | null;
  /** The actions that are buttons, and those in the menu behind "more". */
  abstract readonly primaryActions: TransferRowAction[];
  abstract readonly menuActions: TransferRowAction[];
  abstract readonly affectedItems: AffectedItem[];
  abstract readonly retainedFiles: RetainedFile[];

  constructor(
    protected readonly task: Task,
    protected readonly surroundings: RowSurroundings,
    private readonly offers: (action: Action | 'clear') => boolean,
  ) {}

  get taskId() {
    return this.task.taskId;
  }

  get attempt() {
    return this.task.attempt;
  }

  get createdAt() {
    return this.task.createdAt;
  }

  get group(): TransferGroup {
    const { status } = this;
    if (status === 'queued' || status === 'running') return 'active';
    return status === 'failed' || status === 'partial' || status === 'unknown' ? 'attention' : status;
  }

  /** Whether nothing can be done with the transfer now. */
  get busy() {
    return this.surroundings.isLocked || this.surroundings.pending !== undefined;
  }

  /** Whether the record can be deleted, now or later. */
  get isClearable() {
    return this.offers('clear');
  }

  /** The given actions, without those that the task doesn't offer now. */
  protected actions(...keys: Action[]): TransferRowAction[] {
    const { pending, isLocked } = this.surroundings;
    return keys.filter(this.offers).map((key) => ({
      key,
      get label() {
        return actionLabel(key);
      },
      disabled: isLocked || pending !== undefined,
      pending: pending === key,
    }));
  }
}

const ACTION_TEXTS = {
  pause: 'localWorkspace.transfer.actions.pause',
  resume: 'localWorkspace.transfer.actions.resume',
  cancel: 'localWorkspace.transfer.actions.cancel',
  retry: 'word.retry',
  probe: 'word.checkAgain',
  stopTracking: 'localWorkspace.transfer.actions.stopTracking',
  clear: 'localWorkspace.transfer.actions.clear',
  revealSource: 'localWorkspace.transfer.actions.revealSource',
  revealTarget: 'localWorkspace.transfer.actions.revealTarget',
  resolveConflict: 'localWorkspace.transfer.conflict.title',
} as const satisfies Record<TransferActionKey, TextPath>;

export const actionLabel = (key: TransferActionKey) => t(ACTION_TEXTS[key]);

interface RowSource<Task extends LiveTask, Action extends TransferActionKey> {
  /** Gives nothing while the panel is hidden. It then keeps its rows as they are. */
  client: () => TransferClient<Task, Action> | undefined;
  isLocked: (task: Task) => boolean;
  build: (task: Task, surroundings: RowSurroundings) => TransferTaskRow;
}

/**
 * The rows of a panel. There may be hundreds, of which one changes at a time, so only changed rows are made
 * anew.
 */
export function useTransferRows<Task extends LiveTask, Action extends TransferActionKey>(
  source: RowSource<Task, Action>,
) {
  const made = new WeakMap<Task, { of: RowSurroundings; row: TransferTaskRow }>();

  return computed<TransferTaskRow[]>((before = []) => {
    const state = source.client()?.state;
    if (!state) return before;
    // Copies, because Vue would watch each of thousands of look-ups in the state itself.
    const [pending, taskErrors] = [new Map(state.pending), new Map(state.taskErrors)];
    return state.tasks.map((task) => {
      const of = {
        pending: pending.get(task.taskId),
        errorCode: taskErrors.get(task.taskId),
        isLocked: source.isLocked(task),
      };
      const known = made.get(task);
      if (known && isSame(known.of, of)) return known.row;
      const row = source.build(task, of);
      made.set(task, { of, row });
      return row;
    });
  });
}

const isSame = (one: RowSurroundings, other: RowSurroundings) =>
  one.pending === other.pending && one.errorCode === other.errorCode && one.isLocked === other.isLocked;
