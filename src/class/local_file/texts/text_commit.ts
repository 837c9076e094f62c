import { type BigIntStats, constants } from 'node:fs';
import { access, type FileHandle, lstat, open, stat, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { newBesideName } from '../../../common/beside_name';
import { systemPath } from '../../../common/byte_names';
import { sha256 } from '../../../common/digest';
import { LocalError } from '../../../local/local_error';
import { realPathOf } from '../../../local/real_path';
import type { LocalPlatform } from '../../../types/local_profile';
import type { LocalTextReplaceRequest } from '../../../types/local_text_replacement';
import { BesideText } from '../beside_text';
import type { FileTask } from '../file_work';
import { descriptorPath, TargetFolder } from '../target_folder';
import { replaceLocalTextFile } from '../text_replacement';
import { readVersion, type TextVersion } from './text_version';

const RIGHTS = 0o7777n;

export interface TextCommit {
  /** The version of the file that the text is based on. */
  base: TextVersion;
  bytes: Buffer;
  /** The path as the person names it: the one of `base`, or a new one where no file is yet. */
  path: string;
  isNew: boolean;
}

/** The path that is written to: for a link, the file that it leads to. */
export async function destinationOf({ base, path, isNew }: TextCommit): Promise<string> {
  const target = isNew ? path : base.realPath;
  const folder = await realPathOf(dirname(target));
  return join(folder, basename(target));
}

/**
 * Writes the text to a temporary file, and puts that in the file's place in one step. After any error except
 * `LOCAL_OPERATION_OUTCOME_UNKNOWN` the file is as it was. Gives the file's new version.
 */
export async function commitText(
  commit: TextCommit,
  destination: string,
  task: FileTask,
): Promise<TextVersion> {
  const { base, bytes, path, isNew } = commit;
  const parent = dirname(destination);
  using folder = await TargetFolder.open(
    parent,
    isNew ? await stat(systemPath(parent), { bigint: true }) : base.parent,
  );
  const requireSame = async () => {
    await folder.requireInPlace();
    const isMoved = (await destinationOf(commit)) !== destination;
    if (isMoved || (!isNew && (await readVersion(path, task.signal)).version.state !== base.state))
      throw changed();
  };
  await requireSame();
  await access(systemPath(folder.path), constants.W_OK);
  task.check();

  using temporary = await TemporaryFile.write(folder, bytes, isNew ? null : base.info);
  const nextDigest = sha256(bytes);
  try {
    await requireSame();
    task.submit();
    const { digest, info } = base;
    const request = {
      target: destination,
      ...temporary.place,
      create: isNew,
      digest,
      nextDigest,
      inode: String(info.ino),
      modifiedNs: String(info.mtimeNs),
      changedNs: String(info.ctimeNs),
      mode: String(info.mode),
      size: Number(info.size),
      parentDevice: String(folder.info.dev),
      parentInode: String(folder.info.ino),
      ...folder.descriptor,
    };
    await replaceLocalTextFile(request, process.platform as LocalPlatform, task.signal);
    temporary.beside.forget();
  } catch (error) {
    // After an unknown outcome the temporary file may hold the person's old text, so it is kept.
    if (isUnknown(error)) temporary.beside.keepFor(destination);
    else await temporary.remove();
    throw error;
  }
  return confirm(path, nextDigest, task.signal);
}

/**
 * Reads the file once more. Another program may have written to it since, and its text must not pass for the
 * one that was saved.
 */
async function confirm(path: string, digest: string, signal: AbortSignal): Promise<TextVersion> {
  const version = await readVersion(path, signal).then(
    (read) => read.version,
    () => null,
  );
  if (version?.digest !== digest) throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  return version;
}

/**
 * The temporary file with the new text. Where the system supports it, the file has no name until the last
 * moment.
 */
class TemporaryFile implements Disposable {
  readonly #name = newBesideName('edit-');
  readonly beside: BesideText;
  #inode = 0n;

  private constructor(
    private readonly folder: TargetFolder,
    private readonly nameless: FileHandle | null,
  ) {
    this.beside = new BesideText(join(folder.path, this.#name));
  }

  /**
   * Writes the whole text to the disk. Only this user may read the file, unless it replaces another one
   * (`like`), whose owner and rights it gets.
   */
  static async write(folder: TargetFolder, bytes: Buffer, like: BigIntStats | null): Promise<TemporaryFile> {
    const file = new TemporaryFile(folder, await folder.createNameless());
    try {
      await file.#write(bytes, like);
      return file;
    } catch (error) {
      await file.remove();
      file[Symbol.dispose]();
      throw error;
    }
  }

  /** How the helper finds the temporary file. */
  get place(): Pick<LocalTextReplaceRequest, 'temporary' | 'namelessFile'> {
    const temporary = join(this.folder.path, this.#name);
    return this.nameless ? { temporary, namelessFile: descriptorPath(this.nameless) } : { temporary };
  }

  async #write(bytes: Buffer, like: BigIntStats | null): Promise<void> {
    const handle = this.nameless ?? (await open(this.folder.reach(this.#name), 'wx', 0o600));
    try {
      const { ino, uid, gid } = await handle.stat({ bigint: true });
      this.#inode = ino;
      await handle.writeFile(bytes);
      if (like && process.platform !== 'win32') {
        const isAlike = uid === like.uid && gid === like.gid;
        if (isAlike || (await isGiven(handle, like))) await handle.chmod(Number(like.mode & RIGHTS));
      }
      await handle.sync();
    } finally {
      if (!this.nameless) await handle.close();
    }
  }

  /** Removes the temporary file, unless its name belongs to another file by now. */
  async remove(): Promise<void> {
    const path = this.folder.reach(this.#name);
    try {
      if ((await lstat(path, { bigint: true })).ino !== this.#inode) throw changed();
      await unlink(path);
    } catch (error) {
      const isGone = (error as { code?: string }).code === 'ENOENT';
      if (!isGone) {
        console.error('本机编辑临时文件清理未完成。');
        return;
      }
    }
    this.beside.forget();
  }

  [Symbol.dispose](): void {
    void this.nameless?.close();
    this.beside[Symbol.dispose]();
  }
}

/**
 * Gives the new file the old one's owner. False if this user may not do that; then the text is written into
 * the old file instead.
 */
async function isGiven(handle: FileHandle, { uid, gid }: BigIntStats): Promise<boolean> {
  try {
    await handle.chown(Number(uid), Number(gid));
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === 'EPERM') return false;
    throw error;
  }
}

const isUnknown = (error: unknown) =>
  error instanceof LocalError && error.code === 'LOCAL_OPERATION_OUTCOME_UNKNOWN';

const changed = () => new LocalError('LOCAL_FILE_CHANGED');
