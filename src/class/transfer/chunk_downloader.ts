import { randomUUID } from 'node:crypto';
import { lstat, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { nativeHelper } from '../process/native_helper';
import { buildSftpArchiveCommand, escapePath } from '../sftp/remote_path';
import { openTransferHandle, transferStat, transferTimeout } from './bounded_wait';
import { SftpTransferError } from './errors';
import { NO_SILENCE_LIMIT_MS, SftpTransferExecution } from './running_transfer';

/** Servers give no more of such a file at once. */
const PART_BYTES = 32 * 1024;
const READ_LIMIT_MS = 10_000;

/** Fetches a file, or a folder as an archive that the server packs. */
export class SftpChunkDownloader extends SftpTransferExecution {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const source = await transferStat(this.files, sourcePath);
    if (await this.isFolder(source, lstat(systemPath(targetPath))))
      await this.fetchFolder(sourcePath, targetPath);
    else await this.fetchFile(sourcePath, targetPath, this.order.allowOverwrite);
  }

  private async fetchFolder(sourcePath: string, targetPath: string): Promise<void> {
    const { allowOverwrite } = this.order;
    this.enter('compressing');
    const packed = `/tmp/kv-sftp-${randomUUID()}.tar.gz`;
    await this.createPrivate(packed);
    await this.runThere(buildSftpArchiveCommand(packed, sourcePath, escapePath));

    const into = dirname(targetPath);
    const archive = join(into, `.kv-sftp-${randomUUID()}.tar.gz`);
    this.held.localArchive = archive;
    await this.fetchFile(packed, archive, false);

    await this.checkTarget();
    this.enter('extracting');
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    const { filename } = this.task;
    const files = await nativeHelper.read('checkArchive', { archive, filename }, call);
    await this.checkTarget();
    // Fails when somebody has made one since: nothing is mixed into that.
    if (!allowOverwrite) await mkdir(systemPath(targetPath), { mode: 0o700 });
    this.checkCanceled();
    await nativeHelper.change('unpackArchive', { archive, into, allowOverwrite, files }, call);
  }

  /** Packing keeps the rights of a file that exists; a new one could be read by every user of the server. */
  private async createPrivate(path: string): Promise<void> {
    this.held.remoteArchive = path;
    const file = await openTransferHandle(this.files, path, 'create', 0o600);
    await transferTimeout(this.files.close(file));
  }

  private async fetchFile(remotePath: string, localPath: string, mayReplace: boolean): Promise<void> {
    this.checkCanceled();
    const source = await transferStat(this.files, remotePath);
    if (!source.isFile()) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    this.update({ totalBytes: source.size });
    await this.checkTarget();
    // First, so that a file that may be seen but not read doesn't cost the copy that is here.
    const from = await openTransferHandle(this.files, remotePath, 'read');
    this.held.remoteFile = from;
    this.checkCanceled();
    const size = source.size || (await this.measure(from));
    const to = await this.held.openLocal(localPath, mayReplace ? 'w' : 'wx', 0o600);
    this.enter('transferring');
    await this.moveBytes(size, (offset, length, limits) =>
      this.client.call('download', [from, to.id, offset, length], limits),
    );
    await this.client.call('syncLocalFile', [to.id]);
    await this.held.closeFiles();
    await this.checkpoint();
  }

  /** Files of the system say that they are empty, and hold something. */
  private async measure(file: Buffer): Promise<number> {
    for (let size = 0; ; ) {
      const part = await transferTimeout(this.files.read(file, size, PART_BYTES), READ_LIMIT_MS);
      this.checkCanceled();
      if (part.length === 0) {
        this.update({ totalBytes: size });
        return size;
      }
      size += part.length;
    }
  }
}
