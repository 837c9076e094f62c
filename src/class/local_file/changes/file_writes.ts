import { lazy } from '../../../common/lazy';
import { onQuit } from '../../../common/quit';
import { LocalError } from '../../../local/local_error';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import type { LocalFolder, LocalNode } from '../../../types/local_node';
import { callerSignal, onLocalIpcInvalidated } from '../../page_document/caller';
import { AnsweredRequests } from '../answered_requests';
import { requestKey } from '../cancelable_requests';
import { type FileTask, FileWork } from '../file_work';
import { lookAtNode } from '../native_changes';

const LIMIT_MS = 15_000;
const REMEMBERED = 1024;

/**
 * The changes that a person makes to files and folders: on each disk one at a time, each once, however often its request
 * comes. Another one meanwhile is refused, since it was asked for with the old state in sight.
 *
 * All that touches a path runs in a process that can be given up. A share that has gone holds up nobody else.
 */
export class FileWrites {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #answers = new AnsweredRequests(REMEMBERED, 'LOCAL_REQUEST_CONFLICT');
  /** Disks on which something changes, by their numbers. */
  readonly #busy = new Set<string>();

  /** Work that changes nothing, beside a change. */
  read<T>(owner: LocalIpcContext, work: (task: FileTask) => Promise<T>): Promise<T> {
    return this.#work.run(callerSignal(owner), work);
  }

  /** `values` are all that the request asks for. */
  write<T>(
    owner: LocalIpcContext,
    requestId: string,
    values: unknown[],
    work: (task: FileTask) => Promise<T>,
  ): Promise<T> {
    const caller = callerSignal(owner);
    return this.#answers.once(requestKey(owner, requestId), JSON.stringify(values), () =>
      this.#work.run(caller, work),
    );
  }

  /** For what changes something on the disk of a folder. */
  async inTurn<T>({ device, refusal }: LocalFolder, change: () => Promise<T>): Promise<T> {
    if (refusal) throw new LocalError(refusal);
    if (this.#busy.has(device)) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    this.#busy.add(device);
    try {
      return await change();
    } finally {
      this.#busy.delete(device);
    }
  }

  cleanupOwner(owner: LocalIpcContext): void {
    this.#answers.forget(requestKey(owner, ''));
  }

  shutdown(): Promise<void> {
    return this.#work.shutdown();
  }
}

export const localFileWrites = lazy(() => {
  const writes = new FileWrites();
  onLocalIpcInvalidated((ended) => writes.cleanupOwner(ended));
  onQuit('local file changes', () => writes.shutdown());
  return writes;
});

/** Fails unless it still is what the person has seen. */
export async function lookAgain(path: string, version: string, { signal }: FileTask): Promise<LocalNode> {
  const node = await lookAtNode(path, signal);
  if (node.version !== version) throw new LocalError('LOCAL_FILE_CHANGED');
  return node;
}

export function requireChangeable({ isChangeable }: LocalNode): void {
  if (!isChangeable) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
}
