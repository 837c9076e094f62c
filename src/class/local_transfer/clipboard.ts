import { randomUUID } from 'node:crypto';
import { requireUuid } from '../../local/checks';
import { normalizeLocalFilePath } from '../../local/path';
import { requireFields, requireOneOf } from '../../local/requests';
import { LocalTransferError, localTransferErrorCode } from '../../local/transfer_error';
import type { LocalPlatform } from '../../types/local_profile';
import type {
  LocalTransferClipboardEntry,
  LocalTransferPaste,
  LocalTransferTaskView,
} from '../../types/local_transfer';
import { FolderReader } from '../local_file/folder_reader';
import { parseLocalTransferSourcePaths } from './paths';
import { CONFLICT_POLICIES, orNull } from './records';

const LIFETIME_MS = 30 * 60_000;
const MAX_REQUESTS = 256;

/** What a paste needs to become a task. */
export type PasteOrder = Pick<LocalTransferPaste, 'targetPath' | 'conflictPolicy'> &
  Pick<LocalTransferClipboardEntry, 'operation' | 'paths'>;

export interface ClipboardDependencies {
  platform: LocalPlatform;
  enqueue(order: PasteOrder, caller: AbortSignal): Promise<LocalTransferTaskView>;
}

interface PasteResult {
  signature: string;
  task: Promise<LocalTransferTaskView>;
  isSettled: boolean;
}

/**
 * Files that were copied or cut, for a paste within the program. There is one clipboard, and only the page
 * that wrote to it can read it; the page's signal stands for the page.
 */
export class LocalTransferClipboard {
  private held: { entry: LocalTransferClipboardEntry; owner: AbortSignal; expiresAt: number } | null = null;
  /** The last call in the queue; the next one begins when it has settled. */
  private last: Promise<unknown> = Promise.resolve();
  private readonly pastes = new WeakMap<AbortSignal, Map<string, PasteResult>>();

  constructor(private readonly dependencies: ClipboardDependencies) {}

  write(input: unknown, caller: AbortSignal): Promise<LocalTransferClipboardEntry> {
    const fields = requireFields(input, ['operation', 'paths']);
    const operation = requireOneOf(fields.operation, ['copy', 'move']);
    const paths = parseLocalTransferSourcePaths(fields.paths, this.dependencies.platform);
    return this.inTurn(caller, async () => {
      await requireCopyable(paths, caller);
      const entry: LocalTransferClipboardEntry = { kind: 'internal', operation, paths, token: randomUUID() };
      this.held = { entry, owner: caller, expiresAt: Date.now() + LIFETIME_MS };
      return entry;
    });
  }

  read(caller: AbortSignal): Promise<LocalTransferClipboardEntry | null> {
    return this.inTurn(caller, async () => this.entryOf(caller));
  }

  /** If the same request arrives again, it gives the same task, or the same error. */
  paste(input: unknown, caller: AbortSignal): Promise<LocalTransferTaskView> {
    const paste = this.parsePaste(input);
    const signature = JSON.stringify(paste);
    const pastes = this.pastes.get(caller) ?? new Map<string, PasteResult>();
    this.pastes.set(caller, pastes);
    const present = pastes.get(paste.requestId);
    if (present && present.signature !== signature) throw new LocalTransferError('LOCAL_REQUEST_CONFLICT');
    if (present) return present.task;
    forgetOldest(pastes);

    const task = this.inTurn(caller, () => this.enqueue(paste, caller));
    const result: PasteResult = { signature, task, isSettled: false };
    pastes.set(paste.requestId, result);
    const settle = () => {
      result.isSettled = true;
    };
    task.then(settle, settle);
    return task;
  }

  private parsePaste(input: unknown): LocalTransferPaste {
    const fields = requireFields(input, ['requestId', 'token', 'targetPath', 'conflictPolicy']);
    return {
      requestId: requireUuid(fields.requestId),
      token: requireUuid(fields.token),
      targetPath: normalizeLocalFilePath(fields.targetPath, this.dependencies.platform),
      conflictPolicy: orNull(fields.conflictPolicy, (policy) => requireOneOf(policy, CONFLICT_POLICIES)),
    };
  }

  private async enqueue(paste: LocalTransferPaste, caller: AbortSignal): Promise<LocalTransferTaskView> {
    const { token, targetPath, conflictPolicy } = paste;
    const entry = this.entryOf(caller);
    if (entry?.token !== token) throw new LocalTransferError('LOCAL_TRANSFER_CLIPBOARD_EXPIRED');
    const { operation, paths } = entry;
    await requireCopyable(paths, caller);
    if (!this.entryOf(caller)) throw new LocalTransferError('LOCAL_TRANSFER_CLIPBOARD_EXPIRED');
    const task = await this.dependencies.enqueue({ operation, paths, targetPath, conflictPolicy }, caller);
    // Files that were cut can be pasted only once.
    if (operation === 'move') this.held = null;
    return task;
  }

  private entryOf(caller: AbortSignal): LocalTransferClipboardEntry | null {
    if (this.held && Date.now() >= this.held.expiresAt) this.held = null;
    return this.held?.owner === caller ? this.held.entry : null;
  }

  /** Runs the calls one after the other, so that an older call never acts on what a newer one has written. */
  private inTurn<T>(caller: AbortSignal, work: () => Promise<T>): Promise<T> {
    const turn = this.last.then(() => {
      caller.throwIfAborted();
      return work();
    });
    this.last = turn.catch(() => undefined);
    return turn;
  }
}

/** Makes room for a new request by forgetting the oldest one that has ended. */
function forgetOldest(pastes: Map<string, PasteResult>): void {
  if (pastes.size < MAX_REQUESTS) return;
  const oldest = [...pastes].find(([, { isSettled }]) => isSettled);
  if (!oldest) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
  pastes.delete(oldest[0]);
}

async function requireCopyable(paths: string[], caller: AbortSignal): Promise<void> {
  // The paths are looked at in a process of its own, since on a network drive that has gone this never ends.
  const reader = new FolderReader();
  try {
    for (const path of paths) {
      const { kind } = await reader.ask('lookAtNode', path, caller);
      if (kind === 'other') throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    }
  } catch (error) {
    throw caller.aborted ? caller.reason : new LocalTransferError(localTransferErrorCode(error));
  } finally {
    void reader.release();
  }
}
