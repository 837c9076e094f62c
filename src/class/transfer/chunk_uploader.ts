/*
 * Carries out one upload: a plain file goes straight to its target, while a folder is packed into
 * a local archive, sent like a file and unpacked on the server. Both ways pass through `sendFile`,
 * and the archives and the open remote file are noted in `held`, which the whole attempt shares.
 * The target is checked before the remote file is opened, and again before a folder is unpacked.
 */
import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { nativeHelper } from '../process/native_helper';
import { buildSftpExtractCommand, escapePath } from '../sftp/remote_path';
import { openTransferHandle, transferStat, transferTimeout } from './bounded_wait';
import { SftpTransferError } from './errors';
import { findReplacedEntries, type ReplacedEntries } from './replaced_entries';
import { NO_SILENCE_LIMIT_MS, SftpTransferExecution } from './running_transfer';

const CHANGE_LIMIT_MS = 10_000;

/** Sends a file, or a folder as an archive that the server unpacks. */
export class SftpChunkUploader extends SftpTransferExecution {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const source = await lstat(systemPath(sourcePath));
    // The look at the target is handed over unawaited, so its failure, as for a target that
    // doesn't exist yet, reaches `isFolder` instead of ending the upload here.
    if (await this.isFolder(source, transferStat(this.files, targetPath))) {
      await this.sendFolder(sourcePath, targetPath, source.mode & ORDINARY_RIGHTS);
    } else await this.sendFile(sourcePath, targetPath, this.order.allowOverwrite);
  }

  private async sendFolder(sourcePath: string, targetPath: string, rights: number): Promise<void> {
    const { allowOverwrite } = this.order;
    this.enter('compressing');
    const archive = join(tmpdir(), `kv-sftp-${randomUUID()}.tar.gz`);
    // Noted before packing begins, so that the path is known even when packing stops halfway.
    this.held.localArchive = archive;
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    const replaced = allowOverwrite ? await this.findReplaced(sourcePath, targetPath) : undefined;
    await nativeHelper.change('packFolder', { folder: sourcePath, archive, replaced }, call);

    const into = posix.dirname(targetPath);
    // The archive goes beside the target, not into it: for `/srv/data/photos` it lies in
    // `/srv/data`, the directory that the unpacking command is given too.
    const packed = posix.join(into, `.kv-sftp-${randomUUID()}.tar.gz`);
    this.held.remoteArchive = packed;
    // This sets `totalBytes` to the size of the archive, not of the folder's files. Mode 0o600
    // keeps other ordinary users of the server from reading it.
    await this.sendFile(archive, packed, false, 0o600);

    await this.checkTarget();
    // Fails when somebody has made one since: nothing is mixed into that.
    if (!allowOverwrite) await transferTimeout(this.files.makeDirectory(targetPath, 0o700), CHANGE_LIMIT_MS);
    await this.checkpoint();
    this.enter('extracting');
    await this.runThere(buildSftpExtractCommand(packed, into, escapePath, allowOverwrite));
    // A directory that was there keeps its rights while its archive is unpacked.
    if (!allowOverwrite) await transferTimeout(this.files.setRights(targetPath, rights), CHANGE_LIMIT_MS);
  }

  private findReplaced(sourcePath: string, targetPath: string): Promise<ReplacedEntries> {
    return findReplacedEntries(this.files, sourcePath, targetPath, () => this.checkCanceled());
  }

  private async sendFile(
    localPath: string,
    remotePath: string,
    mayReplace: boolean,
    rights?: number,
  ): Promise<void> {
    this.checkCanceled();
    const from = await this.held.openLocal(localPath, 'r');
    if (!from.isFile) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    this.update({ totalBytes: from.size });
    await this.checkTarget();
    const to = await openTransferHandle(this.files, remotePath, mayReplace ? 'replace' : 'create', rights);
    // Noted before the cancel check, which may throw: the handle would otherwise stay open with
    // nothing here pointing to it.
    this.held.remoteFile = to;
    this.checkCanceled();
    this.enter('transferring');
    await this.moveBytes(from.size, (offset, length, limits) =>
      this.client.call('upload', [from.id, to, offset, length], limits),
    );
    await this.held.closeFiles();
    await this.checkpoint();
  }
}
