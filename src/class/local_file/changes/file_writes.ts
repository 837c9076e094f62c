import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { systemPath } from '../../../common/byte_names';
import { isWriteProtected } from '../../../common/file_rights';
import { lazy } from '../../../common/lazy';
import { onQuit } from '../../../common/quit';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal, onLocalIpcInvalidated } from '../../local/caller';
import { LocalFileError } from '../../local/path';
import { AnsweredRequests } from '../answered_requests';
import { requestKey } from '../cancelable_requests';
import { type FileTask, FileWork } from '../file_work';
import { Places } from '../places';
import {
  isChangeable,
  isProtected,
  type NodeVersion,
  type Parent,
  readNode,
  readParent,
  requireSameParent,
} from './node_version';

const LIMIT_MS = 15_000;
const MAX_OPERATIONS = 8;
const REMEMBERED = 1024;

/**
 * The changes that a person makes to files and folders: one at a time, each once, however often its request
 * comes. Another one meanwhile is refused, since it was asked for with the old state in sight.
 */
export class FileWrites {
  readonly #work = new FileWork(LIMIT_MS);
  readonly #places = new Places(MAX_OPERATIONS);
  readonly #answers = new AnsweredRequests(REMEMBERED, 'LOCAL_REQUEST_CONFLICT');
  #isWriting = false;

  /** Work that changes nothing, beside a change. */
  read<T>(owner: LocalIpcContext, work: (task: FileTask) => Promise<T>): Promise<T> {
    return this.#run(owner, work);
  }

  /** `values` are all that the request asks for. */
  write<T>(
    owner: LocalIpcContext,
    requestId: string,
    values: unknown[],
    work: (task: FileTask) => Promise<T>,
  ): Promise<T> {
    callerSignal(owner);
    return this.#answers.once(requestKey(owner, requestId), JSON.stringify(values), () => {
      if (this.#isWriting) throw new LocalFileError('LOCAL_REQUEST_CONFLICT');
      this.#isWriting = true;
      return this.#run(owner, work, () => {
        this.#isWriting = false;
      });
    });
  }

  cleanupOwner(owner: LocalIpcContext): void {
    this.#answers.forget(requestKey(owner, ''));
  }

  shutdown(): Promise<void> {
    return this.#work.shutdown();
  }

  #run<T>(owner: LocalIpcContext, work: (task: FileTask) => Promise<T>, onEnd?: () => void): Promise<T> {
    return this.#work.run(
      callerSignal(owner),
      async (task) => {
        using _place = this.#places.take(owner);
        return await work(task);
      },
      onEnd,
    );
  }
}

export const localFileWrites = lazy(() => {
  const writes = new FileWrites();
  onLocalIpcInvalidated((ended) => writes.cleanupOwner(ended));
  onQuit('local file changes', () => writes.shutdown());
  return writes;
});

/** It is still the node that the person has seen. */
export function requireVersion(node: NodeVersion, id: string): void {
  if (node.id !== id) throw new LocalFileError('LOCAL_FILE_CHANGED');
}

export async function requireUnchanged({ path, id }: NodeVersion, task: FileTask): Promise<void> {
  requireVersion(await readNode(path, task.signal), id);
}

export function requireChangeable(node: NodeVersion): void {
  if (!isChangeable(node)) throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
}

/** Names in the folder can be made, changed and removed. */
export async function requireWritable(parent: Parent): Promise<void> {
  requireSameParent(parent, await readParent(parent.realPath));
  const isWindows = process.platform === 'win32';
  if (!isWindows && isWriteProtected(parent.info)) throw new LocalFileError('LOCAL_FILE_READ_ONLY');
  await access(systemPath(parent.realPath), isWindows ? constants.W_OK : constants.W_OK | constants.X_OK);
}

/** The node can get another name or go. */
export async function requireMovable(node: NodeVersion): Promise<void> {
  await requireWritable(node.parent);
  if (isProtected(node)) throw new LocalFileError('LOCAL_FILE_READ_ONLY');
}
