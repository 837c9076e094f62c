/**
 * Puts one copied or cut path in its new place, all on the server. New content gets its name only by a
 * rename that replaces nothing, and what it takes the place of stands aside until then.
 */
import { messageOf, Refusal } from '../../common/errors';
import type { ClipboardOperation } from './clipboard_payload';

export interface TransactionItem {
  operation: ClipboardOperation;
  sourcePath: string;
  targetPath: string;
  allowOverwrite: boolean;
}

export type TemporaryPurpose = 'incoming' | 'backup';

/** What the server is asked to do. */
export interface TransactionAdapter {
  /** A free path beside the target. */
  createTemporaryPath(targetPath: string, purpose: TemporaryPurpose): Promise<string>;
  copyPath(sourcePath: string, newPath: string): Promise<unknown>;
  /** Fails when the new path exists. */
  renameNoReplace(path: string, newPath: string): Promise<void>;
  /** Of the path itself, so a link to nowhere exists. */
  pathExists(path: string): Promise<boolean>;
  /** With everything below it. */
  removePath(path: string): Promise<unknown>;
}

export interface TransactionResult {
  targetCommitted: true;
  sourceRemoved: boolean;
  /** What could not be tidied up, and where it is. */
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

/** Fails with a `SftpClipboardTransactionError` only. */
export function executeSftpClipboardTransaction(
  item: TransactionItem,
  adapter: TransactionAdapter,
): Promise<TransactionResult> {
  return new Transaction(item, adapter).run();
}

class Transaction {
  /** New content under a temporary name, perhaps a part of it only. */
  private incoming: string | undefined;
  /** The old target under a temporary name. */
  private backup: string | undefined;
  private targetCommitted = false;
  private sourceRemoved = false;
  private readonly warnings: string[] = [];

  constructor(
    private readonly item: TransactionItem,
    private readonly adapter: TransactionAdapter,
  ) {}

  async run(): Promise<TransactionResult> {
    try {
      const { operation, allowOverwrite } = this.item;
      if (!allowOverwrite) await this.refuseTarget();
      if (operation === 'copy') await this.copyIn();
      if (allowOverwrite) await this.setTargetAside();
      if (operation === 'copy') await this.installCopy();
      else await this.move();
    } catch (error) {
      throw await this.undo(error);
    }
    await this.removeBackup();
    const { sourceRemoved, warnings: cleanupWarnings } = this;
    return { targetCommitted: true, sourceRemoved, cleanupWarnings };
  }

  /** Somebody else has put something there. */
  private async refuseTarget(): Promise<void> {
    const { targetPath } = this.item;
    if (!(await this.adapter.pathExists(targetPath))) return;
    throw new SftpClipboardTransactionError(`粘贴目标已发生变化：${targetPath}`, 'target-changed');
  }

  private async copyIn(): Promise<void> {
    const { sourcePath, targetPath } = this.item;
    this.incoming = await this.adapter.createTemporaryPath(targetPath, 'incoming');
    await this.adapter.copyPath(sourcePath, this.incoming);
  }

  private async setTargetAside(): Promise<void> {
    const { targetPath } = this.item;
    if (!(await this.adapter.pathExists(targetPath))) return;
    const backup = await this.adapter.createTemporaryPath(targetPath, 'backup');
    try {
      await this.adapter.renameNoReplace(targetPath, backup);
      this.backup = backup;
    } catch (error) {
      // Gone by itself, it is in nobody's way.
      if (await this.adapter.pathExists(targetPath)) throw failure(`无法隔离原粘贴目标：${messageOf(error)}`);
    }
  }

  private async installCopy(): Promise<void> {
    try {
      await this.install();
    } catch (error) {
      await this.refuseTarget();
      throw failure(`安装粘贴目标失败：${messageOf(error)}`);
    }
  }

  private async install(): Promise<void> {
    if (this.incoming === undefined) return;
    await this.adapter.renameNoReplace(this.incoming, this.item.targetPath);
    this.incoming = undefined;
    this.targetCommitted = true;
  }

  private async move(): Promise<void> {
    const { sourcePath, targetPath } = this.item;
    try {
      await this.adapter.renameNoReplace(sourcePath, targetPath);
      this.targetCommitted = true;
      this.sourceRemoved = true;
    } catch (error) {
      await this.refuseTarget();
      await this.moveByCopy(messageOf(error));
    }
  }

  /** No rename leads to another file system. */
  private async moveByCopy(renameFailure: string): Promise<void> {
    try {
      await this.copyIn();
      await this.install();
    } catch (error) {
      await this.refuseTarget();
      throw failure(`移动远端路径失败：${renameFailure}；回退复制失败：${messageOf(error)}`);
    }
    try {
      await this.adapter.removePath(this.item.sourcePath);
      this.sourceRemoved = true;
    } catch (error) {
      throw failure(`目标已写入，但移除来源失败：${messageOf(error)}`);
    }
  }

  /** Tidies up, puts the old target back, and gives what to tell of it all. */
  private async undo(error: unknown): Promise<SftpClipboardTransactionError> {
    const { incoming } = this;
    if (incoming !== undefined) {
      await this.orWarn(`临时内容清理失败：${incoming}`, () => this.adapter.removePath(incoming));
    }
    if (this.targetCommitted) await this.removeBackup();
    else await this.restoreBackup();
    const code = error instanceof SftpClipboardTransactionError ? error.code : 'operation-failed';
    const told = new SftpClipboardTransactionError([messageOf(error), ...this.warnings].join('；'), code);
    const { targetCommitted, sourceRemoved, backup: recoveryPath } = this;
    return Object.assign(told, { targetCommitted, sourceRemoved, recoveryPath });
  }

  private async restoreBackup(): Promise<void> {
    const { backup, item, adapter } = this;
    if (backup === undefined) return;
    await this.orWarn(`恢复原目标失败：${backup}`, async () => {
      if (await adapter.pathExists(item.targetPath)) {
        this.warnings.push(`原目标保留在恢复路径：${backup}`);
        return;
      }
      await adapter.renameNoReplace(backup, item.targetPath);
      this.backup = undefined;
    });
  }

  private async removeBackup(): Promise<void> {
    const { backup } = this;
    if (backup === undefined) return;
    await this.orWarn(`旧目标备份清理失败：${backup}`, async () => {
      await this.adapter.removePath(backup);
      this.backup = undefined;
    });
  }

  private async orWarn(warning: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.warnings.push(`${warning}：${messageOf(error)}`);
    }
  }
}

const failure = (message: string) => new SftpClipboardTransactionError(message, 'operation-failed');
