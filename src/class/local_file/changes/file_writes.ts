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
 * Runs the changes that a person makes to files and folders. A request that is sent twice is carried out
 * once. Each disk takes one change at a time, and refuses others meanwhile, since they were asked for with
 * the old state in sight. Everything that touches a path runs in a process that can be given up, so a network
 * share that has gone holds up nothing else.
 */
export class FileWrites {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #answers = new AnsweredRequests(REMEMBERED, 'LOCAL_REQUEST_CONFLICT');
  /** The device numbers of disks on which a change is being made. */
  readonly #busy = new Set<string>();

  /** Runs work that changes nothing; it may run during a change. */
  read<T>(owner: LocalIpcContext, work: (task: FileTask) => Promise<T>): Promise<T> {
    return this.#work.run(callerSignal(owner), work);
  }

  /** `values` are all values of the request, so that the same request is recognized when it comes again. */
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

  /** Runs a change on the disk that holds the folder, if no other change is being made there. */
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

/** Looks at the file or folder again, and throws if it has changed since the person saw it. */
export async function lookAgain(path: string, version: string, { signal }: FileTask): Promise<LocalNode> {
  const node = await lookAtNode(path, signal);
  if (node.version !== version) throw new LocalError('LOCAL_FILE_CHANGED');
  return node;
}

export function requireChangeable({ isChangeable }: LocalNode): void {
  if (!isChangeable) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
}
