/*
 * Moves one file of the authorised folder into the trash, provided its content still has the
 * approved digest. `delete` checks the call, the request and the folder id first, and a refusal
 * there rejects the promise. After that it holds a place for the path and lets `moveAway` do the
 * work under a combined signal. What goes wrong in the move comes back as a `TrashResult` instead,
 * whose status tells whether the file is still in its place.
 */
import { isWriteProtected } from '../../../../common/file_rights';
import { localFilePathKey } from '../../../../local/path';
import { deleteRequest } from '../files/requests';
import { LostOnItsWay, trashNode } from '../files/trash';
import { CallPlaces, type LocalAgentCall, requireCall } from './calls';
import { LocalAgentError, type LocalAgentErrorCode, localAgentErrorCode, orRefuse } from './errors';
import { LocalAgentFiles } from './files';
import type { LocalAgentWorkspaces } from './workspaces';

const LIMIT_MS = 30_000;

export interface WorkspaceDeletion {
  path: string;
  /** Digest of the approved content. */
  expectedSha256: string;
  mode: 'trash';
}

export interface TrashResult {
  /** After any status but `trashed` and `unknown`, the file is in its place. */
  status: 'trashed' | 'failed' | 'cancelled' | 'unknown';
  path: string;
  code?: LocalAgentErrorCode;
  /** Where the file may lie. */
  recoveryPath?: string;
}

/** Moves single files of the authorised folder into the trash. Nothing is ever deleted. */
export class LocalAgentTrash {
  private readonly files: LocalAgentFiles;
  private readonly places = new CallPlaces(Number.POSITIVE_INFINITY);

  constructor(private readonly workspaces: LocalAgentWorkspaces) {
    this.files = new LocalAgentFiles(workspaces);
  }

  async delete(
    id: string,
    call: LocalAgentCall,
    { path, ...input }: WorkspaceDeletion,
    signal: AbortSignal,
  ): Promise<TrashResult> {
    requireCall(call);
    const { expectedSha256 } = orRefuse('LOCAL_REQUEST_INVALID', () => deleteRequest.read(input));
    this.workspaces.requireRoot(id);
    const carryOut = async (until: AbortSignal): Promise<TrashResult> => {
      try {
        await this.moveAway(id, path, expectedSha256, until);
        return { status: 'trashed', path };
      } catch (error) {
        const code = localAgentErrorCode(error);
        // Asked before `until.aborted`: a move that is cut off halfway by a stop would otherwise
        // count as `cancelled`, which promises that the file is in its place.
        if (error instanceof LostOnItsWay)
          return { status: 'unknown', path, code, recoveryPath: error.recoveryPath };
        // `until` also fires after `LIMIT_MS` and when the folder is revoked, so a move that takes
        // longer than 30 seconds ends as `cancelled` too, not as `failed`.
        if (until.aborted) return { status: 'cancelled', path, code: 'LOCAL_OPERATION_CANCELED' };
        return { status: 'failed', path, code };
      }
    };
    // The place is held under the key of the path, so a second call for the same file is refused
    // while the first is still running.
    return this.places.hold(
      () => this.workspaces.whileAuthorized(id, signal, LIMIT_MS, carryOut),
      localFilePathKey(path, this.workspaces.platform),
    );
  }

  private async moveAway(id: string, path: string, expectedSha256: string, signal: AbortSignal) {
    const { node, sha256 } = await this.files.snapshot(id, path, signal);
    if (sha256 !== expectedSha256) throw new LocalAgentError('LOCAL_FILE_CHANGED');
    if (isWriteProtected(node.present)) throw new LocalAgentError('LOCAL_FILE_READ_ONLY');
    // Handed on to `trashNode` as well, because the folder can be revoked or the call stopped
    // while the file is being read and moved.
    const check = async () => {
      this.workspaces.requireRoot(id);
      signal.throwIfAborted();
    };
    await check();
    await trashNode(node, sha256, { signal, check });
  }
}
