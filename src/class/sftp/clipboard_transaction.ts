/**
 * Puts one copied or cut path in its new place, all on the server. New content gets its name only by a rename
 * that replaces nothing. What had the name before is set aside until then.
 */

import { messageOf, Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import { isRefused } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { STATUS_CODE } from '../server/sftp_numbers';
import type { ClipboardOperation } from './clipboard_payload';

/** How a target was when the person was asked about it. */
export interface AskedTarget {
  itself?: RemoteStats | undefined;
  /** When the person was asked, in seconds since 1970 by the server's clock. */
  at?: string | undefined;
  /** For a folder whose server tells no such time: what was in it, by its path in the folder. */
  inside?: Promise<ReadonlyMap<string, RemoteStats>> | undefined;
}

export interface TransactionItem {
  operation: ClipboardOperation;
  sourcePath: string;
  targetPath: string;
  allowOverwrite: boolean;
  /** Missing when the person was asked about the target as it is now. */
  asked?: AskedTarget | undefined;
}

export type TemporaryPurpose = 'incoming' | 'backup';

/** The requests to the server that a transaction needs. */
export interface TransactionAdapter {
  /**
   * Gives a free path beside the target. Where an original is to lie there for a time, `name` is the path
   * that it gets back if the work is cut off.
   */
  createTemporaryPath(targetPath: string, purpose: TemporaryPurpose, name?: string): Promise<string>;
  /**
   * Fails, and names the paths, where this login couldn't delete all of a source that is to be moved by a
   * copy.
   */
  requireRemovable(sourcePath: string): Promise<unknown>;
  /**
   * Copies a path, and gives some of the files that are missing in the copy, since this login may not read
   * them. A path that is to be moved is copied whole or not at all.
   */
  copyPath(sourcePath: string, newPath: string): Promise<string[]>;
  /** Fails when the new path exists. Several renames that are sent together are done in their order. */
  renameNoReplace(path: string, newPath: string): Promise<void>;
  /**
   * Gives a file the content of another one, which is then gone. The owner, the rights and the other names of
   * the first one stay. Gives false where one of them is no file, or the server can't.
   */
  replaceFile(path: string, targetPath: string): Promise<boolean>;
  /** Tells whether all that is in a folder can move into another one by a rename. */
  canMoveInto(path: string, targetPath: string): Promise<boolean>;
  /**
   * Puts all that is in a folder into another one: what both have is replaced, name by name, and all else
   * stays. What may not replace a file there stays behind; with `isWhole`, nothing changes at all then. Gives
   * false where one of them is no folder.
   */
  mergeFolder(path: string, targetPath: string, isWhole?: boolean): Promise<boolean>;
  /**
   * Gives a function that tells whether the target is still as it was when the person was asked. In a folder,
   * only files count that `incoming` has, too. A changed one is no reason against all the rest: `mergeFolder`
   * then leaves it as it is.
   */
  watchTarget(targetPath: string, asked?: AskedTarget): Promise<(incoming: string) => Promise<boolean>>;
  /** Looks at the path itself, so a link to nowhere exists. */
  pathExists(path: string): Promise<boolean>;
  /** Removes a path with everything below it. */
  removePath(path: string): Promise<unknown>;
  /**
   * Removes a source whose content has its new place, except for what has stayed behind. Fails when somebody
   * has changed the source since, and then it stays.
   */
  removeMoved(sourcePath: string): Promise<unknown>;
}

export interface TransactionResult {
  targetCommitted: true;
  sourceRemoved: boolean;
  /** Some of the files that this login may not read, and that are missing in the copy. */
  unread: string[];
  /** Files that could not be tidied up, and where they are. */
  cleanupWarnings: string[];
}

export class SftpClipboardTransactionError extends Refusal {
  override readonly name = 'SftpClipboardTransactionError';
  targetCommitted = false;
  sourceRemoved = false;
  /** Where the old target is, when it could not be put back. */
  recoveryPath: string | undefined;

  constructor(
    message: string,
    readonly code: 'target-changed' | 'operation-failed',
  ) {
    super(message);
  }
}

/** What stands at the target is no longer what the person has agreed to replace. */
export const targetChanged = (targetPath: string) =>
  new SftpClipboardTransactionError(say('PASTE_NAME_CHANGED', { targetPath }), 'target-changed');

/** Runs a transaction. Fails with a `SftpClipboardTransactionError` only. */
export function executeSftpClipboardTransaction(
  item: TransactionItem,
  adapter: TransactionAdapter,
): Promise<TransactionResult> {
  return new Transaction(item, adapter).run();
}

class Transaction {
  /** Where the new content has a temporary name, perhaps only a part of it. */
  private incoming: string | undefined;
  /** Where the old target has a temporary name. */
  private backup: string | undefined;
  /** The new content is the source itself, and no copy. */
  private isMoved = false;
  /** Why the source could not simply be renamed, where the server has told it. */
  private moveFailure: string | undefined;
  private targetCommitted = false;
  private sourceRemoved = false;
  private unread: string[] = [];
  private readonly warnings: string[] = [];

  constructor(
    private readonly item: TransactionItem,
    private readonly adapter: TransactionAdapter,
  ) {}

  async run(): Promise<TransactionResult> {
    try {
      const { operation, allowOverwrite, sourcePath, targetPath, asked } = this.item;
      const isTaken = await this.adapter.pathExists(targetPath);
      if (isTaken && !allowOverwrite) throw targetChanged(targetPath);
      if (operation === 'cut' && isTaken && (await this.adapter.canMoveInto(sourcePath, targetPath))) {
        await this.adapter.requireRemovable(sourcePath);
        const isUnchanged = await this.adapter.watchTarget(targetPath, asked);
        if (!(await isUnchanged(sourcePath))) throw targetChanged(targetPath);
        // Whenever this ends, each file is in one of the two folders.
        await this.adapter.mergeFolder(sourcePath, targetPath);
        this.targetCommitted = true;
      } else await this.replace(isTaken);
      if (operation === 'cut' && !this.sourceRemoved) await this.removeSource(sourcePath);
    } catch (error) {
      throw await this.undo(error);
    }
    await this.removeBackup();
    const { sourceRemoved, unread, warnings: cleanupWarnings } = this;
    return { targetCommitted: true, sourceRemoved, unread, cleanupWarnings };
  }

  /** Replaces the target as a whole. The source stands, or can come back, until all of it has its place. */
  private async replace(isTaken: boolean): Promise<void> {
    const { operation, sourcePath, targetPath, asked } = this.item;
    const isUnchanged = isTaken ? await this.adapter.watchTarget(targetPath, asked) : undefined;
    if (operation === 'copy' || !(await this.moveIn(isTaken))) {
      if (operation === 'cut') await this.adapter.requireRemovable(sourcePath);
      await this.copyIn();
    }
    // The person's answer and a copy can take long. What somebody has saved meanwhile must not be replaced
    // unasked.
    if (isUnchanged && !(await isUnchanged(this.incoming ?? ''))) throw targetChanged(targetPath);
    if (!this.targetCommitted) await this.install(isTaken);
  }

  /** Fails when somebody else has put something at the target. */
  private async refuseTarget(): Promise<void> {
    const { targetPath } = this.item;
    if (await this.adapter.pathExists(targetPath)) throw targetChanged(targetPath);
  }

  private async copyIn(): Promise<void> {
    const { sourcePath, targetPath } = this.item;
    this.incoming = await this.adapter.createTemporaryPath(targetPath, 'incoming');
    try {
      this.unread = await this.adapter.copyPath(sourcePath, this.incoming);
    } catch (error) {
      throw this.moveFailure === undefined
        ? error
        : failure(say('PASTE_MOVE_FAILED', { moveFailure: this.moveFailure, reason: messageOf(error) }));
    }
  }

  /**
   * Moves the source by a rename. Gives false where that is impossible, as to another disk. The target stands
   * meanwhile.
   */
  private async moveIn(isTaken: boolean): Promise<boolean> {
    const { sourcePath, targetPath } = this.item;
    const path = isTaken
      ? await this.adapter.createTemporaryPath(targetPath, 'incoming', sourcePath)
      : targetPath;
    try {
      await this.adapter.renameNoReplace(sourcePath, path);
    } catch (error) {
      if (!isTaken) await this.refuseTarget();
      // A server says no more than "failure" when another disk is in the way. That explains no later error,
      // so it isn't kept.
      if (!isRefused(error, STATUS_CODE.FAILURE)) this.moveFailure = messageOf(error);
      return false;
    }
    this.sourceRemoved = true;
    if (isTaken) {
      this.incoming = path;
      this.isMoved = true;
    } else this.targetCommitted = true;
    return true;
  }

  private async install(isTaken: boolean): Promise<void> {
    const { incoming, adapter, item } = this;
    if (incoming === undefined) return;
    const { targetPath } = item;
    if (isTaken && (await adapter.replaceFile(incoming, targetPath))) return this.commit();
    // A source that was moved here has to merge whole. Then only its folders are left, which are removed.
    if (isTaken && (await adapter.mergeFolder(incoming, targetPath, this.isMoved))) {
      await adapter.removePath(incoming);
      return this.commit();
    }
    const backup = isTaken ? await adapter.createTemporaryPath(targetPath, 'backup', targetPath) : undefined;
    // Both renames are sent together, so that a line is hardly ever lost between them.
    const [away, here] = await Promise.allSettled([
      backup === undefined ? undefined : adapter.renameNoReplace(targetPath, backup),
      adapter.renameNoReplace(incoming, targetPath),
    ]);
    if (away.status === 'fulfilled') this.backup = backup;
    if (here.status === 'fulfilled') return this.commit();
    // A target that has gone by itself is in nobody's way.
    if (away.status === 'rejected' && (await adapter.pathExists(targetPath))) {
      throw failure(say('PASTE_NOT_SET_ASIDE', { reason: messageOf(away.reason) }));
    }
    await this.refuseTarget();
    throw failure(say('PASTE_NOT_INSTALLED', { reason: messageOf(here.reason) }));
  }

  private commit(): void {
    this.incoming = undefined;
    this.targetCommitted = true;
  }

  private async removeSource(sourcePath: string): Promise<void> {
    try {
      await this.adapter.removeMoved(sourcePath);
      this.sourceRemoved = true;
    } catch (error) {
      throw failure(say('PASTE_SOURCE_NOT_REMOVED', { reason: messageOf(error) }));
    }
  }

  /** Tidies up, puts the old target back, and gives the error that tells of it all. */
  private async undo(error: unknown): Promise<SftpClipboardTransactionError> {
    const { incoming, isMoved, adapter, item } = this;
    if (incoming !== undefined) {
      await this.orWarn(say('PASTE_REST_STAYS', { incoming }), async () => {
        if (isMoved) await adapter.renameNoReplace(incoming, item.sourcePath);
        else await adapter.removePath(incoming);
        this.sourceRemoved = false;
      });
    }
    if (this.targetCommitted) await this.removeBackup();
    else await this.restoreBackup();
    const code = error instanceof SftpClipboardTransactionError ? error.code : 'operation-failed';
    const told = new SftpClipboardTransactionError(sayAll([messageOf(error), ...this.warnings]), code);
    const { targetCommitted, sourceRemoved, backup: recoveryPath } = this;
    return Object.assign(told, { targetCommitted, sourceRemoved, recoveryPath });
  }

  private async restoreBackup(): Promise<void> {
    const { backup, item, adapter } = this;
    if (backup === undefined) return;
    await this.orWarn(say('PASTE_NOT_RESTORED', { backup }), async () => {
      if (await adapter.pathExists(item.targetPath)) {
        this.warnings.push(say('PASTE_KEPT_AT', { backup }));
        return;
      }
      await adapter.renameNoReplace(backup, item.targetPath);
      this.backup = undefined;
    });
  }

  private async removeBackup(): Promise<void> {
    const { backup } = this;
    if (backup === undefined) return;
    await this.orWarn(say('PASTE_BACKUP_STAYS', { backup }), async () => {
      await this.adapter.removePath(backup);
      this.backup = undefined;
    });
  }

  private async orWarn(warning: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.warnings.push(say('REASON_AT', { path: warning, reason: messageOf(error) }));
    }
  }
}

const failure = (message: string) => new SftpClipboardTransactionError(message, 'operation-failed');
