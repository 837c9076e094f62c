import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { requireHandle } from '../../../common/common';
import { lazy } from '../../../common/lazy';
import { requireUuid } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { isLocalFilePathWithin, localFileErrorCode, normalizeLocalFilePath } from '../../../local/path';
import { invalidRequest, requireFields, requireOneOf } from '../../../local/requests';
import type {
  LocalFileDeleteConfirmation,
  LocalFileDeleteMode,
  LocalFileDeleteResult,
} from '../../../types/local_file_editing';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import type { LocalNode } from '../../../types/local_node';
import { onLocalIpcInvalidated } from '../../page_document/caller';
import type { FileTask } from '../file_work';
import { lookAtNode, removeLocalTarget } from '../native_changes';
import { type FileWrites, localFileWrites, lookAgain, requireChangeable } from './file_writes';

const MAX_PATHS = 100;
const MAX_CONFIRMATIONS = 32;
/** A confirmation expires after this time, which is long enough to read the question. */
const LIFE_MS = 120_000;

interface Confirmation {
  owner: LocalIpcContext;
  question: LocalFileDeleteConfirmation;
  nodes: LocalNode[];
  /** The request that has used this confirmation, which serves for one deletion only. */
  requestId: string | null;
}

/**
 * Deletes the files that a person has seen and confirmed, but never another file that has taken the place of
 * one.
 */
export class LocalFileDeletions {
  readonly #confirmations = new Map<string, Confirmation>();

  constructor(private readonly writes: FileWrites) {}

  /** Looks at the files and gives the question for the person. Nothing is deleted yet. */
  prepare(owner: LocalIpcContext, value: unknown): Promise<LocalFileDeleteConfirmation> {
    const request = requireFields(value, ['paths', 'mode']);
    const mode = requireOneOf(request.mode, ['trash', 'permanent']);
    const paths = requirePaths(request.paths);
    return this.writes.read(owner, async (task) => {
      this.#forgetExpired();
      if (this.#confirmations.size >= MAX_CONFIRMATIONS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
      const nodes: LocalNode[] = [];
      for (const path of paths) {
        const node = await lookAtNode(path, task.signal);
        requireChangeable(node);
        nodes.push(node);
      }
      // Checked again with the real paths, since two paths may lead to one file through links.
      requireApart(nodes.map(realPathOf));
      const items = nodes.map(({ path, kind, version }) => ({ path, kind, version }));
      const question = { confirmationId: randomUUID(), mode, expiresAt: Date.now() + LIFE_MS, items };
      task.check();
      this.#confirmations.set(question.confirmationId, { owner, question, nodes, requestId: null });
      return question;
    });
  }

  /** Deletes each item for itself: if one can't be deleted, the others still are. */
  delete(owner: LocalIpcContext, value: unknown): Promise<LocalFileDeleteResult> {
    const fields = ['requestId', 'confirmationId'] as const;
    const request = requireFields(value, fields);
    const requestId = requireUuid(request.requestId);
    const confirmationId = requireUuid(request.confirmationId);
    return this.writes.write(owner, requestId, ['delete', confirmationId], async (task) => {
      const { nodes, question } = this.#take(owner, confirmationId, requestId);
      const results: LocalFileDeleteResult['results'] = [];
      for (const node of nodes) {
        const { path } = node;
        task.check();
        try {
          await this.#remove(node, question.mode, task);
          results.push({ path, ok: true });
        } catch (error) {
          task.check();
          results.push({ path, ok: false, code: localFileErrorCode(error) });
        }
      }
      return { mode: question.mode, results };
    });
  }

  cleanupOwner({ rendererGenerationId }: LocalIpcContext): void {
    for (const [id, { owner }] of this.#confirmations)
      if (owner.rendererGenerationId === rendererGenerationId) this.#confirmations.delete(id);
  }

  /** If the trash refuses the item, it stays in place, and is never deleted for good instead. */
  async #remove({ path, version }: LocalNode, mode: LocalFileDeleteMode, task: FileTask): Promise<void> {
    const node = await lookAgain(path, version, task);
    await this.writes.inTurn(node.parent, async () => {
      task.submit();
      if (mode === 'permanent') {
        await removeLocalTarget(realPathOf(node), node.identity, task.signal, () => task.goesOn());
        return;
      }
      await requireHandle('shell')
        .moveToRecycleBin(realPathOf(node))
        .catch(() => {
          throw new LocalError('LOCAL_TRASH_UNAVAILABLE');
        });
    });
  }

  #take(owner: LocalIpcContext, confirmationId: string, requestId: string): Confirmation {
    this.#forgetExpired();
    const confirmation = this.#confirmations.get(confirmationId);
    if (!confirmation) throw new LocalError('LOCAL_CONFIRMATION_EXPIRED');
    if (confirmation.owner.rendererGenerationId !== owner.rendererGenerationId)
      throw new LocalError('LOCAL_CALLER_FORBIDDEN');
    if (confirmation.requestId !== null) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    confirmation.requestId = requestId;
    return confirmation;
  }

  #forgetExpired(): void {
    for (const [id, { question }] of this.#confirmations)
      if (question.expiresAt <= Date.now()) this.#confirmations.delete(id);
  }
}

export const localFileDeletions = lazy(() => {
  const deletions = new LocalFileDeletions(localFileWrites());
  onLocalIpcInvalidated((ended) => deletions.cleanupOwner(ended));
  return deletions;
});

function requirePaths(value: unknown): string[] {
  if (!Array.isArray(value) || value.length === 0) throw invalidRequest();
  if (value.length > MAX_PATHS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
  const paths = value.map((path) => normalizeLocalFilePath(path, process.platform));
  requireApart(paths);
  return paths;
}

/** Throws if one of the paths is the same as another one, or lies within it. */
function requireApart(paths: string[]): void {
  const isWithinOther = paths.some((path, index) =>
    paths.some((other, place) => place !== index && isLocalFilePathWithin(other, path, process.platform)),
  );
  if (isWithinOther) throw invalidRequest();
}

const realPathOf = ({ parent, name }: LocalNode) => join(parent.realPath, name);
