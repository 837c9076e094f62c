/*
 * Sends a file or a folder of this machine to a server. A single file goes through `putFile`. A
 * folder is packed here and unpacked there, or sent file by file where that is impossible or an
 * earlier attempt is continued. Unless files go straight into an existing folder, the tree grows
 * under a temporary name and is merged or renamed at the end. `contentOf` wraps the moving of
 * bytes for all these ways, and the count in the kept part tells a later attempt where it stands.
 */
import type { Stats } from 'node:fs';
import { lstat, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { systemPath } from '../../common/byte_names';
import { eachAtOnce } from '../../common/each_at_once';
import { ORDINARY_RIGHTS, OWNER_FILLS } from '../../common/file_rights';
import { THIS_MACHINE } from '../place';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../process/native_helper';
import { isNotRun } from '../server/command';
import type { OpenLocalFile } from '../server/thread/thread_client';
import { mergeFolder } from '../sftp/merge_folder';
import { type Content, putFile, sendNew } from '../sftp/put_file';
import { buildSftpExtractCommand, escapePath } from '../sftp/remote_path';
import { besidePath } from '../sftp/take_place';
import { removeTree } from '../sftp/trees';
import { withCopyBeside } from '../storage/files_beside';
import type { KeptPart } from '../storage/kept_part';
import { nullWhenMissing, SftpTransferError } from './errors';
import { walkRemoteTree } from './remote_tree';
import { giveName, type LocalNode, listLocalTree, sendTree, type TreeTarget } from './send_tree';
import { ARCHIVE, isSameFile, type MovePiece, SftpTransfer } from './sftp_transfer';
import { tarFailure } from './tar_warnings';
import { localMetadata, refuseUnsafe } from './tree_stamp';
import { localPieces, remotePieces, watchLocal } from './watch_source';

const REMOVED_AT_ONCE = 8;

interface ContentOptions {
  part?: KeptPart | undefined;
  /** It is all that the transfer moves. */
  isAll?: boolean;
  /**
   * In whole seconds; set only for files of a tree that has a kept part.
   */
  modified?: number;
  onArrived?: (bytes: number) => void;
}

/** Sends a file, or a folder as an archive that the server unpacks. */
export class SftpUpload extends SftpTransfer {
  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const source = await lstat(systemPath(sourcePath));
    // `stat` follows a link at the target, so a link to a folder counts as a folder. The source is
    // looked at with `lstat`, which follows none.
    const isFolder = await this.isFolder(source, await this.files.stat(targetPath).catch(nullWhenMissing));
    await this.checkTarget();
    if (isFolder) await this.sendFolder(sourcePath, targetPath);
    else await this.sendFile(sourcePath, targetPath, source.mode & ORDINARY_RIGHTS);
  }

  private async sendFile(sourcePath: string, targetPath: string, rights: number): Promise<void> {
    const { session } = this;
    const { allowOverwrite, mayRiskOld } = this.order;
    await this.withLocalFile(sourcePath, 'r', async (file) => {
      const content = this.contentOf(file, {
        part: this.partFrom(sourcePath, await lstat(systemPath(sourcePath))),
      });
      const requireUnchanged = await watchLocal(sourcePath, content.size);
      // Handed to `putFile` for the moment before it changes the target, so that a source which
      // changed during the sending doesn't replace the old file.
      const beforeChange = async () => {
        await requireUnchanged();
        await this.checkTarget();
      };
      const options = { overwrite: allowOverwrite, rights, mayRiskOld, beforeChange };
      await putFile(this.files, session, targetPath, content, options);
      // Some servers take everything and keep less. What has been added since is somebody else's.
      const { size, hasSize } = await this.files.stat(targetPath);
      // After sending 1000 bytes, a file of 900 there is an error, while one of 1200 passes.
      // Servers that report no size can't be checked this way.
      if (hasSize && size < content.size) throw new SftpTransferError('SFTP_TRANSFER_INCOMPLETE');
    });
  }

  private partFrom(path: string, source: Stats, inTree?: string): KeptPart | undefined {
    return this.partOf(source.size, {
      place: this.session.place,
      source: localMetadata(source),
      from: localPieces(path),
      pieces: (arrived) => remotePieces(this.files, arrived),
      remove: (arrived) => this.files.removeIfThere(arrived),
      inTree,
    });
  }

  private contentOf(file: OpenLocalFile, { part, isAll = true, ...more }: ContentOptions = {}): Content {
    if (!file.isFile) throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    const { id, size } = file;
    const { modified, onArrived = (bytes: number) => part?.confirm(bytes) } = more;
    return {
      ...{ size, part, modified },
      send: async (to, start, end) => {
        // `send` may be called for a stretch of the file; only one that reaches the end announces
        // the size. `part.done` is read at this moment, not when the content was described.
        if (isAll && end === size) this.startMoving(size, part?.done);
        const move: MovePiece = (offset, length, limits) =>
          this.client.call('upload', [id, to, offset, length], limits);
        await this.moveBytes(start, end, move, onArrived);
      },
    };
  }

  /** It arrives beside its target, on the same disk, and stays there after a cut for the next attempt. */
  private async sendFolder(sourcePath: string, targetPath: string): Promise<void> {
    const { files, session, task } = this;
    const { allowOverwrite } = this.order;
    // Resolved once, so that the test for writing, the temporary folder and the merge all use the
    // same path, even if a link on the way changes.
    const target = allowOverwrite ? await files.realPath(targetPath) : targetPath;
    // The temporary folder for a merge is made inside the target, so unpacking needs the right to
    // write there as well as `tar`.
    const mayUnpack = await this.mayRunTar(allowOverwrite ? `test -w ${escapePath(target)}` : undefined);
    // In a folder that may only be changed below, nothing can lie beside what is replaced.
    if (allowOverwrite && !mayUnpack) return this.sendEachFile(sourcePath, { path: target, overwrite: true });
    const remove = (path: string) => removeTree(files, session, path);
    const part = this.folderPart({ place: session.place, remove }, (path) => files.findItself(path));
    // When merging into `/srv/photos` the new folder lies inside it; for a new `/srv/photos` it
    // lies in `/srv`.
    const newPath = besidePath(allowOverwrite ? target : posix.dirname(target));
    await part.hold(newPath, async (beside, done) => {
      const arrived = posix.join(beside, task.filename);
      // A continued attempt finds its folder there and first draws the files out of a cut archive.
      // A new folder is closed to other users while it fills.
      if (done > 0) await this.unpackPart(beside, done);
      else await files.makeDirectory(beside, 0o700);
      // Once `done` is above 0 no archive is sent again: `sendEachFile` compares what lies there
      // and adds the rest.
      if (done === 0 && mayUnpack) await this.sendArchive(sourcePath, beside, part);
      else await this.sendEachFile(sourcePath, { path: arrived, overwrite: false }, part);
      // The sending may have taken long, so the target is checked once more before its first
      // change.
      await this.checkTarget();
      if (allowOverwrite) await mergeFolder(files, session, arrived, target, () => this.checkCanceled());
      else await giveName(files, arrived, target);
    });
  }

  private async sendEachFile(
    sourcePath: string,
    target: Pick<TreeTarget, 'path' | 'overwrite'>,
    part?: KeptPart,
  ): Promise<void> {
    const { files, session } = this;
    const nodes = await listLocalTree(sourcePath);
    // `findLeft` removes what doesn't match the source. Without a part, `target.path` is the
    // person's own folder, where nothing may be taken for leftovers, so it must not run.
    const left = part && part.done > 0 ? await this.findLeft(nodes, target.path) : new Set<string>();
    const bytesOf = (some: LocalNode[]) =>
      some.reduce((sum, { found }) => sum + (found.isFile() ? found.size : 0), 0);
    this.startMoving(bytesOf(nodes), bytesOf(nodes.filter(({ inTree }) => left.has(inTree))));
    await sendTree(nodes, {
      ...target,
      ...{ files, server: session, left },
      withContent: ({ path, inTree, found }, put) =>
        this.withLocalFile(path, 'r', async (file) => {
          // Without a part nothing is kept for a later attempt, and no time is passed on. With
          // one, an `mtimeMs` of 1999 becomes 1, in seconds.
          const options = part && {
            part: this.partFrom(path, found, inTree),
            modified: Math.floor(found.mtimeMs / 1000),
          };
          await put(this.contentOf(file, { ...options, isAll: false }), await watchLocal(path, file.size));
          // Turns a count of 0 into 1, so that the next attempt looks for whole files instead of
          // making a new folder. A count left by an archive stays.
          part?.confirm(part.done || 1);
        }),
    });
  }

  /** What an earlier attempt has left whole there. Whatever else it has left goes. */
  private async findLeft(nodes: LocalNode[], arrived: string): Promise<Set<string>> {
    const { files, session } = this;
    const here = new Map(nodes.map(({ inTree, found }) => [inTree, found]));
    const left = new Set<string>();
    const useless: string[] = [];
    if (!(await files.findItself(arrived))) return left;
    // The topmost folder counts as there without being compared.
    left.add('');
    const assertCurrent = () => this.checkCanceled();
    await walkRemoteTree(files, arrived, assertCurrent, ({ path, inTree, attrs }) => {
      const ours = here.get(inTree);
      const isFolder = attrs.isDirectory() && ours?.isDirectory() === true;
      if (isFolder || (ours && isSameFile(ours, attrs))) left.add(inTree);
      else useless.push(path);
      // True only for a folder that exists on both sides. The content of a useless folder needs no
      // look, since `removeTree` takes the folder as a whole.
      return isFolder;
    });
    // Removed only after the walk, so that nothing disappears while it is still being listed.
    await eachAtOnce(useless, REMOVED_AT_ONCE, (path) => removeTree(files, session, path));
    return left;
  }

  private async sendArchive(sourcePath: string, beside: string, part: KeptPart): Promise<void> {
    this.enter('compressing');
    const archive = join(tmpdir(), newBesideName());
    const remove = () => rm(systemPath(archive), { force: true });
    await withCopyBeside(THIS_MACHINE, archive, remove, async () => {
      const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
      const request = { folder: sourcePath, archive };
      const { changed, lines } = await nativeHelper.change('packFolder', request, call);
      // Any change during packing ends the transfer here, before a byte of the archive is sent.
      if (changed !== null) throw new SftpTransferError('SFTP_TRANSFER_SOURCE_CHANGED', {}, changed);
      await this.unpackThere(archive, lines, beside, part);
    });
  }

  private async unpackThere(archive: string, lines: number, beside: string, part: KeptPart): Promise<void> {
    const { files, task } = this;
    // `ARCHIVE` in the name lets `unpackPart` find the file after a cut, and the confirmed bytes
    // tell it how much of the file counts.
    const packed = posix.join(beside, newBesideName(ARCHIVE));
    const onArrived = (bytes: number) => part.confirm(bytes);
    await this.withLocalFile(archive, 'r', (file) =>
      sendNew(files, packed, this.contentOf(file, { onArrived }), OWNER_FILLS),
    );
    await this.checkpoint();
    this.enter('extracting');
    const unpack = buildSftpExtractCommand(packed, beside, escapePath);
    // The leading `./` keeps a name such as `-x` from being read as an option. Only the sent
    // folder is listed, so the archive beside it isn't counted.
    const list = `cd ${escapePath(beside)} && find ${escapePath(`./${task.filename}`)}`;
    // The shell joins only `find` with `wc`, so a failed unpacking still shows in the exit code. A
    // failed `find` doesn't, which is why the count below is compared only when `stderr` is empty.
    // A name with a line break fills two lines, so `lines` has to count lines, not files.
    const unpacked = await this.runThere(`LC_ALL=C ${unpack} && ${list} | wc -l`);
    if (unpacked.exitCode !== 0) throw tarFailure(unpacked.stderr);
    // To some servers two names are one, and the second file has taken the place of the first.
    if (unpacked.stderr === '' && Number(unpacked.stdout) !== lines) refuseUnsafe();
  }

  /** Takes from an archive that was cut off after so many bytes what it still gives, and removes it. */
  private async unpackPart(beside: string, bytes: number): Promise<void> {
    // `head` passes on only the confirmed bytes. `gzip` complains about the missing end, but `tar`
    // still gets what was decoded before it. The `;` lets `rm` run after such a failure.
    const unpack = `head -c ${bytes} "$archive" | gzip -dc | tar -xf -; rm "$archive"`;
    // Without a match the shell leaves the pattern itself in `archive`; the test for a file then
    // skips it.
    const each = `for archive in .kv-${ARCHIVE}*; do [ ! -f "$archive" ] || { ${unpack}; }; done`;
    // Those of a folder come last, and it has to be filled.
    const open = 'find . -type d -exec chmod u+rwx {} +';
    const script = `cd ${escapePath(beside)} && { ${each}; ${open}; } >/dev/null 2>&1`;
    // The exit code is ignored, since a cut archive is expected to fail at its end. `findLeft`
    // sorts out a half-written last file afterwards.
    await this.runThere(script).catch((error) => {
      // Then there is no archive either.
      if (!isNotRun(error)) throw error;
    });
  }
}
