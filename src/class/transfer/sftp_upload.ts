import { lstat, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { systemPath } from '../../common/byte_names';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { THIS_MACHINE } from '../place';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../process/native_helper';
import type { OpenLocalFile } from '../server/thread/thread_client';
import { type Content, putFile, sendNew } from '../sftp/put_file';
import { buildSftpExtractCommand, escapePath } from '../sftp/remote_path';
import { besidePath } from '../sftp/take_place';
import { removeTree } from '../sftp/trees';
import { withCopyBeside } from '../storage/files_beside';
import type { KeptPart } from '../storage/kept_part';
import { SftpTransferError } from './errors';
import { mergeFolder } from './merge_folder';
import { giveName, listLocalTree, sendTree } from './send_tree';
import { type MovePiece, SftpTransfer } from './sftp_transfer';
import { tarFailure } from './tar_warnings';
import { localMetadata, refuseUnsafe } from './tree_stamp';
import { localPieces, remotePieces, watchLocal } from './watch_source';

/** Sends a file, or a folder as an archive that the server unpacks. */
export class SftpUpload extends SftpTransfer {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const source = await lstat(systemPath(sourcePath));
    const isFolder = await this.isFolder(source, this.files.stat(targetPath));
    await this.checkTarget();
    if (isFolder && (await this.mayUnpack(targetPath))) await this.sendFolder(sourcePath, targetPath);
    else if (isFolder) await this.sendEachFile(sourcePath, targetPath);
    else await this.sendFile(sourcePath, targetPath, source.mode & ORDINARY_RIGHTS);
  }

  private async sendFile(sourcePath: string, targetPath: string, rights: number): Promise<void> {
    const { session } = this;
    const { allowOverwrite, mayRiskOld } = this.order;
    await this.withLocalFile(sourcePath, 'r', async (file) => {
      const part = this.partOf(file.size, {
        place: session.place,
        source: localMetadata(await lstat(systemPath(sourcePath))),
        from: localPieces(sourcePath),
        pieces: (path) => remotePieces(this.files, path),
        remove: (path) => this.files.removeIfThere(path),
      });
      const content = this.contentOf(file, part);
      const requireUnchanged = await watchLocal(sourcePath, content.size);
      const beforeChange = async () => {
        await requireUnchanged();
        await this.checkTarget();
      };
      const options = { overwrite: allowOverwrite, rights, mayRiskOld, beforeChange };
      await putFile(this.files, session, targetPath, content, options);
      // Some servers take everything and keep less. What has been added since is somebody else's.
      const { size, hasSize } = await this.files.stat(targetPath);
      if (hasSize && size < content.size) throw new SftpTransferError('SFTP_TRANSFER_INCOMPLETE');
    });
  }

  private contentOf(file: OpenLocalFile, part?: KeptPart, isAll = true): Content {
    if (!file.isFile) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    const { id, size } = file;
    return {
      size,
      part,
      send: async (to, start, end) => {
        if (isAll && end === size) this.startMoving(size, part?.done);
        const move: MovePiece = (offset, length, limits) =>
          this.client.call('upload', [id, to, offset, length], limits);
        await this.moveBytes(start, end, move, part);
      },
    };
  }

  /** What is unpacked lies beside what it replaces, which isn't allowed in every folder that may be changed below. */
  private mayUnpack(targetPath: string): Promise<boolean> {
    return this.mayRunTar(this.order.allowOverwrite ? `test -w ${escapePath(targetPath)}` : undefined);
  }

  private async sendFolder(sourcePath: string, targetPath: string): Promise<void> {
    this.enter('compressing');
    const archive = join(tmpdir(), newBesideName());
    const remove = () => rm(systemPath(archive), { force: true });
    await withCopyBeside(THIS_MACHINE, archive, remove, async () => {
      const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
      const request = { folder: sourcePath, archive };
      const { changed, lines } = await nativeHelper.change('packFolder', request, call);
      if (changed !== null) throw new SftpTransferError('SFTP_TRANSFER_SOURCE_CHANGED', {}, changed);
      await this.unpackThere(archive, lines, targetPath);
    });
  }

  private async sendEachFile(sourcePath: string, targetPath: string): Promise<void> {
    const { files, session } = this;
    const { allowOverwrite: overwrite } = this.order;
    const nodes = await listLocalTree(sourcePath);
    this.startMoving(nodes.reduce((sum, { found }) => sum + (found.isFile() ? found.size : 0), 0));
    await sendTree(nodes, {
      files,
      server: session,
      path: overwrite ? await files.realPath(targetPath) : targetPath,
      overwrite,
      withContent: (path, put) =>
        this.withLocalFile(path, 'r', async (file) =>
          put(this.contentOf(file, undefined, false), await watchLocal(path, file.size)),
        ),
    });
  }

  /** Into a folder of its own, on the target's own disk. */
  private async unpackThere(archive: string, lines: number, targetPath: string): Promise<void> {
    const { files, session, task } = this;
    const { allowOverwrite } = this.order;
    const target = allowOverwrite ? await files.realPath(targetPath) : targetPath;
    const beside = besidePath(allowOverwrite ? target : posix.dirname(target));
    const remove = () => removeTree(files, session, beside);
    await withCopyBeside(session.place, beside, remove, async () => {
      await files.makeDirectory(beside, 0o700);
      const packed = besidePath(beside);
      await this.withLocalFile(archive, 'r', (file) => sendNew(files, packed, this.contentOf(file), 0o600));
      await this.checkpoint();
      this.enter('extracting');
      const unpack = buildSftpExtractCommand(packed, beside, escapePath);
      const list = `cd ${escapePath(beside)} && find ${escapePath(`./${task.filename}`)}`;
      const unpacked = await this.runThere(`LC_ALL=C ${unpack} && ${list} | wc -l`);
      if (unpacked.exitCode !== 0) throw tarFailure(unpacked.stderr);
      // To some servers two names are one, and the second file has taken the place of the first.
      if (unpacked.stderr === '' && Number(unpacked.stdout) !== lines) refuseUnsafe();
      await this.checkTarget();
      const arrived = posix.join(beside, task.filename);
      if (allowOverwrite) await mergeFolder(files, session, arrived, target, () => this.checkCanceled());
      else await giveName(files, arrived, target);
    });
  }
}
