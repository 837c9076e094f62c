/*
 * Fetches a file or a folder from a server under a temporary name and moves it to its target once
 * it has arrived. A single file goes through `fetchOne`. A folder goes through `fetchFolder`,
 * which has the server pack an archive or fetches file by file. Both end in `putInPlace`, and the
 * bytes pass through `fetchFile`. The kept part links the attempts: its `done` count, raised by
 * `confirm`, decides whether a folder is begun anew or continued.
 */
import { chmod, lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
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
import { nullWhenMissing, SftpTransferError } from './errors';
import { fetchTree, listRemoteTree } from './fetch_tree';
import { remoteMetadata, type TreeEntry } from './remote_tree';
import { listLocalTree } from './send_tree';
import { ARCHIVE, isSameFile, type MovePiece, SftpTransfer } from './sftp_transfer';
import { changedWhilePacked, SOME_CHANGED, tarFailure } from './tar_warnings';
import { localPieces, readEnds, remotePieces, watchSource } from './watch_source';

/** Servers give no more of such a file at once. */
const PART_BYTES = 32 * 1024;

interface FetchOptions {
  part?: KeptPart | undefined;
  rights?: number;
  /** It is all that the transfer moves. */
  isAll?: boolean;
  /**
   * Hears of the bytes that have arrived. Without it they are confirmed to `part`, if there is
   * one.
   */
  onArrived?: (bytes: number) => void;
}

/** Fetches a file, or a folder as an archive that the server packs. */
export class SftpDownload extends SftpTransfer {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const { allowOverwrite } = this.order;
    const source = await this.files.lstat(sourcePath);
    const old = await lstat(systemPath(targetPath)).catch(nullWhenMissing);
    // A file takes the place of a link: what that leads to is nothing that the server may write to.
    const replaced = old?.isSymbolicLink() && source.isFile() ? null : old;
    const isFolder = await this.isFolder(source, replaced);
    await this.checkTarget();
    // Links on the way are followed once, so that none which changes meanwhile leads anywhere else.
    const target = allowOverwrite
      ? join(await realPathOf(dirname(targetPath)), basename(targetPath))
      : targetPath;
    if (isFolder) await this.fetchFolder(sourcePath, target);
    // What replaces a file gets the old one's rights in the end.
    else
      await this.fetchOne(sourcePath, source, target, replaced ? OWNER_FILLS : source.mode & FETCHED_RIGHTS);
  }

  private async fetchOne(
    sourcePath: string,
    source: RemoteStats,
    target: string,
    rights: number,
  ): Promise<void> {
    // Where `partOf` gives no kept part, a plain `CopyBeside` holds the file, and `fetchFile`
    // starts at byte 0.
    const part = this.partFrom(sourcePath, source);
    const beside = part ?? new CopyBeside({ place: THIS_MACHINE, remove: removeHere });
    await beside.hold(join(dirname(target), newBesideName()), async (path) => {
      await this.fetchFile(sourcePath, path, { part, rights: rights | OWNER_FILLS });
      // The bits of `OWNER_FILLS` were added for the time of filling. Rights that lack some of
      // them can be set only now, after the last write.
      if ((rights & OWNER_FILLS) !== OWNER_FILLS) await chmod(systemPath(path), rights);
      await this.putInPlace(path, target);
    });
  }

  private partFrom(path: string, source: RemoteStats, inTree?: string): KeptPart | undefined {
    return this.partOf(source.size, {
      place: THIS_MACHINE,
      source: remoteMetadata(source),
      from: remotePieces(this.files, path),
      pieces: localPieces,
      remove: removeHere,
      inTree,
    });
  }

  private async putInPlace(arrived: string, target: string): Promise<void> {
    // `transfer` has checked the target before the first byte; it may have changed while the rest
    // was on its way.
    await this.checkTarget();
    await putHere({ arrived, target, overwrite: this.order.allowOverwrite });
  }

  /** It arrives beside its target, on the same disk, and stays there after a cut for the next attempt. */
  private async fetchFolder(sourcePath: string, target: string): Promise<void> {
    const { filename } = this.task;
    const exists = (path: string) => lstat(systemPath(path));
    const part = this.folderPart({ place: THIS_MACHINE, remove: removeHere }, exists);
    // A folder that is merged into `/home/a/photos` arrives in a new folder inside it, a new one
    // in `/home/a`. Either way the last step is a move on the same disk.
    const newPath = join(this.order.allowOverwrite ? target : dirname(target), newBesideName());
    await part.hold(newPath, async (into, done) => {
      const arrived = join(into, filename);
      // After an earlier attempt the folder exists already, and a cut archive in it is emptied
      // first. A new folder is closed to other users while it fills.
      if (done > 0) await this.unpackPart(into, done);
      else await mkdir(systemPath(into), { mode: 0o700 });
      // An archive is fetched only by an attempt that starts at 0. A continued one adds what is
      // still lacking file by file, since the files from the cut archive now lie unpacked.
      if (done === 0 && (await this.mayRunTar())) await this.fetchArchive(sourcePath, into, part);
      else await this.fetchEachFile(sourcePath, arrived, part);
      await this.putInPlace(arrived, target);
    });
  }

  private async fetchArchive(sourcePath: string, into: string, part: KeptPart): Promise<void> {
    const { filename } = this.task;
    // `ARCHIVE` in the name lets `unpackPart` find the file after a cut. The bytes confirmed here
    // are those of the archive, which is the count that `unpackPart` needs.
    const archive = join(into, newBesideName(ARCHIVE));
    const onArrived = (bytes: number) => part.confirm(bytes);
    const changed = await this.packThere(sourcePath, (packed) =>
      this.fetchFile(packed, archive, { onArrived }),
    );
    this.enter('extracting');
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    // The list from the check is handed to the unpacking, so the check has to come first.
    const files = await nativeHelper.read('checkArchive', { archive, filename }, call);
    await nativeHelper.change('unpackArchive', { archive, into, files }, call);
    // Paths in the archive begin with the folder's own name. For the source `/srv/photos`, the
    // file `photos/log.txt` is compared between `/srv/photos/log.txt` and `into`.
    for (const file of changed) {
      await this.requireLonger(posix.join(posix.dirname(sourcePath), file), join(into, file), file);
    }
  }

  /** Takes from an archive that was cut off after so many bytes what it still gives. */
  private async unpackPart(into: string, bytes: number): Promise<void> {
    const { filename } = this.task;
    const names = await readdir(systemPath(into));
    for (const name of names.filter((one) => one.startsWith(`.kv-${ARCHIVE}`))) {
      const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
      await nativeHelper.change('unpackPart', { archive: join(into, name), into, filename, bytes }, call);
    }
  }

  private async fetchEachFile(sourcePath: string, arrived: string, part: KeptPart): Promise<void> {
    const { files } = this;
    const entries = await listRemoteTree(files, sourcePath, () => this.checkCanceled());
    // Only a continued attempt looks for leftovers. On a fresh one the set stays empty, and
    // nothing is removed.
    const left = part.done > 0 ? await findLeft(entries, arrived) : new Set<string>();
    const bytesOf = (some: TreeEntry[]) =>
      some.reduce((sum, { attrs }) => sum + (attrs.isFile() ? attrs.size : 0), 0);
    this.startMoving(bytesOf(entries), bytesOf(entries.filter(({ inTree }) => left.has(inTree))));
    await fetchTree(files, entries, arrived, left, async ({ path, inTree, attrs }, localPath) => {
      const own = this.partFrom(path, attrs, inTree);
      if (own) {
        // A file with its own part is filled outside the tree, in the folder that holds `arrived`,
        // and gets its real name when it is whole. Half a file inside the tree would not match its
        // source, and `findLeft` would remove it together with its progress.
        await own.hold(join(dirname(arrived), newBesideName()), async (beside) => {
          await this.fetchFile(path, beside, { part: own, isAll: false });
          await rename(systemPath(beside), systemPath(localPath));
        });
      } else await this.fetchFile(path, localPath, { isAll: false });
      // A count of 0 would make the next attempt begin anew, so the first finished file turns 0
      // into 1. A higher count, such as 4096 from a cut archive, stays as it is.
      part.confirm(part.done || 1);
    });
  }

  /** A file that changed while it was packed may only have become longer, such as a log. */
  private async requireLonger(remotePath: string, localPath: string, name: string): Promise<void> {
    // Say the unpacked file has 1000 bytes. If the server's file now has 1200, both are compared
    // through `readEnds` for the size 1000. If it has 900 or is gone, `sent` stays undefined and
    // the transfer fails.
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
        // `LC_ALL=C` keeps the complaints in the untranslated wording that `changedWhilePacked`
        // looks for.
        const { exitCode, stderr } = await this.runThere(`LC_ALL=C ${pack}`);
        const changed = exitCode === SOME_CHANGED ? changedWhilePacked(stderr) : [];
        // Exit code 0 goes on with an empty list, and `SOME_CHANGED` with the files that the
        // complaints name. Other codes end the transfer before anything is fetched.
        if (!changed || (exitCode !== 0 && exitCode !== SOME_CHANGED)) throw tarFailure(stderr);
        await fetch(packed);
        return changed;
      },
    );
  }

  private async fetchFile(
    remotePath: string,
    localPath: string,
    { part, rights, isAll = true, onArrived = (bytes) => part?.confirm(bytes) }: FetchOptions = {},
  ): Promise<void> {
    const { files } = this;
    // Size and bytes come from one open handle, while `look` asks by path. So a different file
    // that is put at the path meanwhile can be noticed, too.
    await files.withFile(remotePath, 'read', async (from) => {
      const found = await files.statsOf(from);
      if (!found.isFile()) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
      // A reported size of 0 is measured by reading. A file that really is empty costs one read
      // and stays at 0.
      const size = found.size || (await this.measure(from));
      const look = async () => remoteMetadata(await files.lstat(remotePath));
      const read = (position: number, length: number) => files.read(from, position, length);
      // Begun before the bytes move, so that changes during the whole transfer count. It gets the
      // reported size, which may be 0 where `size` is not.
      const watching = watchSource(look, read, found.size);
      // It is waited for at the end.
      watching.catch(() => {});
      const done = part?.done ?? 0;
      const fill = async ({ id }: OpenLocalFile) => {
        // Files of a folder pass `isAll: false`, since `fetchEachFile` has already announced the
        // sum of their sizes.
        if (isAll) this.startMoving(size, done);
        const move: MovePiece = (offset, length, limits) =>
          this.client.call('download', [from, id, offset, length], limits);
        await this.moveBytes(done, size, move, onArrived);
        // Comes before the caller renames or confirms the file, so that what counts as arrived has
        // been written out.
        await this.client.call('syncLocalFile', [id]);
      };
      // `wx` fails if the file exists, so a fresh start overwrites nothing. `r+` keeps the bytes
      // of the earlier attempt, and writing goes on from `done`.
      await this.withLocalFile(localPath, done > 0 ? 'r+' : 'wx', fill, rights);
      const requireUnchanged = await watching;
      await requireUnchanged();
    });
    await this.checkpoint();
  }

  /** Files of the system say that they are empty, and hold something. */
  private async measure(file: Buffer): Promise<number> {
    // Each read starts where the last one ended, until one gives nothing. With full pieces, 70,000
    // bytes take reads of 32,768, 32,768, 4464 and 0.
    for (let size = 0; ; ) {
      const part = await this.files.read(file, size, PART_BYTES);
      this.checkCanceled();
      if (part.length === 0) return size;
      size += part.length;
    }
  }
}

/**
 * `force` matters to `findLeft`: when a useless folder has been removed, its content may still
 * follow in the list, and removing that again must not fail.
 */
const removeHere = (path: string) => rm(systemPath(path), { recursive: true, force: true });

/** What an earlier attempt has left whole here. Whatever else it has left goes. */
async function findLeft(entries: TreeEntry[], arrived: string): Promise<Set<string>> {
  const there = new Map(entries.map(({ inTree, attrs }) => [inTree, attrs]));
  const left = new Set<string>();
  const nodes = await listLocalTree(arrived).catch(nullWhenMissing);
  for (const { path, inTree, found } of nodes ?? []) {
    const theirs = there.get(inTree);
    // The topmost folder needs no counterpart in the listing. Any other folder stays only if the
    // server has a folder at the same path.
    const isFolder = found.isDirectory() && (inTree === '' || theirs?.isDirectory() === true);
    if (isFolder || (theirs && isSameFile(found, theirs))) left.add(inTree);
    else await removeHere(path);
  }
  return left;
}
