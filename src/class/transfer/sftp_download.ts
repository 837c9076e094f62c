import { chmod, lstat, mkdir, rm, stat } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { systemPath } from '../../common/byte_names';
import { FETCHED_RIGHTS, OWNER_FILLS } from '../../common/file_rights';
import { realPathOf } from '../local/real_path';
import { THIS_MACHINE } from '../place';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../process/native_helper';
import type { RemoteStats } from '../server/remote_stats';
import type { OpenLocalFile } from '../server/thread/thread_client';
import { buildSftpArchiveCommand, escapePath } from '../sftp/remote_path';
import { besidePath } from '../sftp/take_place';
import { withCopyBeside } from '../storage/files_beside';
import { CopyBeside, type KeptPart } from '../storage/kept_part';
import { putHere } from '../storage/put_here';
import { SftpTransferError } from './errors';
import { fetchTree, listRemoteTree } from './fetch_tree';
import { remoteMetadata } from './remote_tree';
import { type MovePiece, SftpTransfer } from './sftp_transfer';
import { changedWhilePacked, SOME_CHANGED, tarFailure } from './tar_warnings';
import { localPieces, readEnds, remotePieces, watchSource } from './watch_source';

/** Servers give no more of such a file at once. */
const PART_BYTES = 32 * 1024;

/** Fetches a file, or a folder as an archive that the server packs. */
export class SftpDownload extends SftpTransfer {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const { allowOverwrite } = this.order;
    const source = await this.files.lstat(sourcePath);
    const isFolder = await this.isFolder(source, stat(systemPath(targetPath)));
    await this.checkTarget();
    // Links are followed once, so that none which changes meanwhile leads anywhere else.
    const target = allowOverwrite ? await realPathOf(targetPath) : targetPath;
    if (!isFolder) return this.fetchOne(sourcePath, source, target);
    const beside = join(allowOverwrite ? target : dirname(target), newBesideName());
    await withCopyBeside(THIS_MACHINE, beside, removeHere, async () => {
      await this.fetchFolder(sourcePath, beside);
      await this.putInPlace(join(beside, this.task.filename), target);
    });
  }

  private async fetchOne(sourcePath: string, source: RemoteStats, target: string): Promise<void> {
    const part = this.partOf(source.size, {
      place: THIS_MACHINE,
      source: remoteMetadata(source),
      from: remotePieces(this.files, sourcePath),
      pieces: localPieces,
      remove: removeHere,
    });
    const beside = part ?? new CopyBeside({ place: THIS_MACHINE, remove: removeHere });
    const { path } = await beside.begin(join(dirname(target), newBesideName()));
    // What replaces something gets the old one's in the end.
    const rights = this.order.allowOverwrite ? OWNER_FILLS : source.mode & FETCHED_RIGHTS;
    try {
      await this.fetchFile(sourcePath, path, { part, rights: rights | OWNER_FILLS });
      if ((rights & OWNER_FILLS) !== OWNER_FILLS) await chmod(systemPath(path), rights);
      await this.putInPlace(path, target);
      await beside.discard();
    } catch (error) {
      await beside.end(error);
      throw error;
    }
  }

  private async putInPlace(arrived: string, target: string): Promise<void> {
    await this.checkTarget();
    await putHere({ arrived, target, overwrite: this.order.allowOverwrite });
  }

  private async fetchFolder(sourcePath: string, into: string): Promise<void> {
    const { filename } = this.task;
    await mkdir(systemPath(into), { mode: 0o700 });
    if (!(await this.mayRunTar())) return this.fetchEachFile(sourcePath, join(into, filename));
    const archive = join(into, newBesideName());
    const changed = await this.packThere(sourcePath, (packed) => this.fetchFile(packed, archive));
    this.enter('extracting');
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    const files = await nativeHelper.read('checkArchive', { archive, filename }, call);
    await nativeHelper.change('unpackArchive', { archive, into, files }, call);
    for (const file of changed) {
      await this.requireLonger(posix.join(posix.dirname(sourcePath), file), join(into, file), file);
    }
  }

  private async fetchEachFile(sourcePath: string, localPath: string): Promise<void> {
    const { files } = this;
    const entries = await listRemoteTree(files, sourcePath, () => this.checkCanceled());
    this.startMoving(entries.reduce((sum, { attrs }) => sum + (attrs.isFile() ? attrs.size : 0), 0));
    await fetchTree(files, entries, localPath, (from, to) => this.fetchFile(from, to, { isAll: false }));
  }

  /** A file that changed while it was packed may only have become longer, such as a log. */
  private async requireLonger(remotePath: string, localPath: string, name: string): Promise<void> {
    const [there, { size }] = await Promise.all([this.files.find(remotePath), lstat(systemPath(localPath))]);
    if (there?.isDirectory()) return;
    const [sent, now] = await Promise.all(
      there && there.size >= size
        ? [readEnds(localPieces(localPath), size), readEnds(remotePieces(this.files, remotePath), size)]
        : [],
    );
    if (sent && now?.equals(sent)) return;
    throw new SftpTransferError('SFTP_TRANSFER_SOURCE_CHANGED', {}, name);
  }

  /** Gives the files that changed meanwhile. */
  private async packThere(sourcePath: string, fetch: (packed: string) => Promise<void>): Promise<string[]> {
    this.enter('compressing');
    const { files } = this;
    const packed = besidePath('/tmp');
    return withCopyBeside(
      this.session.place,
      packed,
      () => files.removeIfThere(packed),
      async () => {
        // Packing keeps the rights of a file that exists; a new one could be read by every user of the server.
        await files.close(await files.open(packed, 'create', 0o600));
        const pack = buildSftpArchiveCommand(packed, sourcePath, escapePath);
        const { exitCode, stderr } = await this.runThere(`LC_ALL=C ${pack}`);
        const changed = exitCode === SOME_CHANGED ? changedWhilePacked(stderr) : [];
        if (!changed || (exitCode !== 0 && exitCode !== SOME_CHANGED)) throw tarFailure(stderr);
        await fetch(packed);
        return changed;
      },
    );
  }

  private async fetchFile(
    remotePath: string,
    localPath: string,
    { part, rights, isAll = true }: { part?: KeptPart | undefined; rights?: number; isAll?: boolean } = {},
  ): Promise<void> {
    const { files } = this;
    await files.withFile(remotePath, 'read', async (from) => {
      const found = await files.statsOf(from);
      if (!found.isFile()) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
      const size = found.size || (await this.measure(from));
      const look = async () => remoteMetadata(await files.lstat(remotePath));
      const read = (position: number, length: number) => files.read(from, position, length);
      const watching = watchSource(look, read, found.size);
      // It is waited for at the end.
      watching.catch(() => {});
      const done = part?.done ?? 0;
      const fill = async ({ id }: OpenLocalFile) => {
        if (isAll) this.startMoving(size, done);
        const move: MovePiece = (offset, length, limits) =>
          this.client.call('download', [from, id, offset, length], limits);
        await this.moveBytes(done, size, move, part);
        await this.client.call('syncLocalFile', [id]);
      };
      await this.withLocalFile(localPath, done > 0 ? 'r+' : 'wx', fill, rights);
      const requireUnchanged = await watching;
      await requireUnchanged();
    });
    await this.checkpoint();
  }

  /** Files of the system say that they are empty, and hold something. */
  private async measure(file: Buffer): Promise<number> {
    for (let size = 0; ; ) {
      const part = await this.files.read(file, size, PART_BYTES);
      this.checkCanceled();
      if (part.length === 0) return size;
      size += part.length;
    }
  }
}

const removeHere = (path: string) => rm(systemPath(path), { recursive: true, force: true });
