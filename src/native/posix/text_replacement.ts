import { type BigIntStats, fchmodSync, fchownSync, writeFileSync } from 'node:fs';
import { posix } from 'node:path';
import { sha256 } from '../../common/digest';
import { isWriteProtected } from '../../common/file_rights';
import { MAX_CHANGED_BYTES } from '../../local/changed_file_limit';
import { LocalError } from '../../local/local_error';
import type { FileBeside } from '../../types/file_beside';
import type {
  LocalFileReceipt,
  LocalTextAgentStage,
  LocalTextInstallReceipt,
  LocalTextReplaceRequest,
} from '../../types/local_text_replacement';
import { asideOf } from '../aside';
import { BesideNotes } from '../beside_notes';
import { displace, LeftAside } from '../displace';
import { changed, requireFolder } from '../identity';
import type { Progress } from '../operations';
import { type Overwriting, writeOver } from '../write_over';
import { copyExtendedAttributes } from './extended_attributes';
import { PosixFolder } from './folder';
import { readText, type Text } from './text';

/** Longest text that can be edited at all. */
const MAX_TEXT_BYTES = 4 * 1024 * 1024;
const RIGHTS = 0o7777n;

/**
 * Puts a finished file in a text file's place: the name holds the whole old text or the whole new one at
 * every moment. The old file is looked at once more after the swap, and comes back if somebody has been
 * faster.
 *
 * A file whose owner this user can't give to a new one is written over instead, and what is cut off is finished later.
 * With an `agentStage` it is refused: what was approved for one text is done whole or not at all.
 */
export async function replaceText(
  request: LocalTextReplaceRequest,
  progress: Progress<FileBeside[]>,
): Promise<LocalTextInstallReceipt | null> {
  using folder = holdFolder(request);
  const replacement = new Replacement(request, folder, progress);
  try {
    return await replacement.run();
  } catch (error) {
    if (replacement.isCommitted) throw outcomeUnknown();
    if (!(error instanceof LeftAside)) replacement.removeStaged();
    throw error;
  }
}

class Replacement {
  readonly #request: LocalTextReplaceRequest;
  readonly #folder: PosixFolder;
  readonly #target: string;
  readonly #temporary: string;
  /** The names of the files that were made here, and the inode number of each, by which it is known again. */
  readonly #staged = new Map<string, bigint>();

  /** Whether a failure now leaves open which text stands. */
  isCommitted = false;

  constructor(
    request: LocalTextReplaceRequest,
    folder: PosixFolder,
    private readonly progress: Progress<FileBeside[]>,
  ) {
    this.#request = request;
    this.#target = posix.basename(request.target);
    this.#temporary = posix.basename(request.temporary);
    this.#folder = folder;
  }

  async run(): Promise<LocalTextInstallReceipt | null> {
    requireFolder(this.#folder, this.#request);
    const { agentStage, namelessFile, create } = this.#request;
    const backup = agentStage ? this.#stage(agentStage) : null;
    if (namelessFile) this.#folder.nameFile(namelessFile, this.#temporary);
    const next = this.#read(this.#temporary);
    if (next.digest !== this.#request.nextDigest) throw changed();
    const installed = create ? this.#install(next) : await this.#replace(next);
    return agentStage ? this.#receipts(installed, backup) : null;
  }

  /**
   * Deletes the files that were made here, which nobody needs after a refusal. Another file that has such a
   * name by now stays.
   */
  removeStaged(): void {
    for (const [name, inode] of this.#staged) {
      try {
        if (this.#folder.has(name) && this.#folder.lstat(name).ino === inode) this.#folder.unlink(name);
      } catch {
        throw outcomeUnknown();
      }
    }
  }

  /** Writes the new text, and a copy of the old one where it is wanted. */
  #stage({ contentBase64, backup }: LocalTextAgentStage): { name: string; info: BigIntStats } | null {
    const content = Buffer.from(contentBase64, 'base64');
    if (content.length > MAX_CHANGED_BYTES || sha256(content) !== this.#request.nextDigest) throw changed();
    if (this.#request.create) {
      this.#write(this.#temporary, content);
      return null;
    }
    const old = this.#readOld();
    if (isWriteProtected(old.info)) throw new LocalError('LOCAL_FILE_READ_ONLY');
    let copy: { name: string; info: BigIntStats } | null = null;
    if (backup) {
      if (posix.dirname(backup) !== posix.dirname(this.#request.target)) throw changed();
      if (old.content.length > MAX_CHANGED_BYTES) throw changed();
      const name = posix.basename(backup);
      copy = { name, info: this.#write(name, old.content) };
    }
    this.#write(this.#temporary, content, old.info);
    this.#folder.sync();
    return copy;
  }

  #install(next: Text): Text {
    this.#folder.rename(this.#temporary, this.#target);
    this.isCommitted = true;
    if (!isText(this.#read(this.#target), next)) throw changed();
    this.#folder.sync();
    this.isCommitted = false;
    return next;
  }

  async #replace(next: Text): Promise<Text> {
    const old = this.#readOld();
    const isAlike = next.info.uid === old.info.uid && next.info.gid === old.info.gid;
    if (!isAlike) return this.#writeOver(old, next);
    this.#displace(old, next);
    return next;
  }

  async #writeOver(old: Text, next: Text): Promise<Text> {
    const folder = this.#folder;
    using from = folder.open(this.#temporary);
    using to = folder.openToWrite(this.#target);
    const isSame = from.info.ino === next.info.ino && to.info.ino === old.info.ino;
    if (!isSame || to.info.ctimeNs !== old.info.ctimeNs) throw changed();
    const files: Overwriting = {
      from: from.descriptor,
      to: to.descriptor,
      path: this.#request.target,
      putBeside: (name) => folder.rename(this.#temporary, name),
      remove: (name) => folder.unlink(name),
    };
    const beside: BesideNotes = new BesideNotes(() => this.progress.tell(beside.files));
    await writeOver(files, beside, async () => {
      if (this.progress.isDue) await this.progress.tell(beside.files);
    });
    return { ...next, info: to.info };
  }

  #displace(old: Text, next: Text): void {
    if (process.platform === 'linux') this.#copyAttributes(old, next);
    const displaced = displace({
      work: this.#folder,
      next: this.#temporary,
      aside: asideOf(this.#temporary),
      folder: this.#folder,
      name: this.#target,
      requireOld: (_, name) => this.#requireText(name, old),
    });
    this.isCommitted = true;
    this.#folder.sync();
    if (displaced) this.#folder.unlink(displaced);
    this.isCommitted = false;
  }

  #requireText(name: string, { info, digest }: Text): void {
    const found = this.#find(name);
    const isSame =
      found?.digest === digest &&
      found.info.ino === info.ino &&
      found.info.mtimeNs === info.mtimeNs &&
      found.info.mode === info.mode &&
      found.info.uid === info.uid &&
      found.info.gid === info.gid;
    if (!isSame) throw changed();
  }

  /**
   * Null when there is no readable file of this name, for example because somebody has put a link or a folder
   * there.
   */
  #find(name: string): Text | null {
    try {
      return this.#read(name);
    } catch {
      return null;
    }
  }

  #receipts(text: Text, backup: { name: string; info: BigIntStats } | null): LocalTextInstallReceipt {
    this.isCommitted = true;
    const installed = this.#read(this.#target);
    if (!isText(installed, text)) throw changed();
    if (!backup) return { installed: receiptOf(installed.info), backup: null };
    const copy = this.#read(backup.name);
    if (copy.info.ino !== backup.info.ino || copy.digest !== this.#request.digest) throw changed();
    return { installed: receiptOf(installed.info), backup: receiptOf(copy.info) };
  }

  #copyAttributes(old: Text, next: Text): void {
    using from = this.#folder.open(this.#target);
    using to = this.#folder.open(this.#temporary);
    if (from.info.ino !== old.info.ino || to.info.ino !== next.info.ino) throw changed();
    copyExtendedAttributes(from.descriptor, to.descriptor);
    to.sync();
  }

  /** Reads the target. Fails unless it is still what the caller has seen, and has no second name. */
  #readOld(): Text {
    const { inode, modifiedNs, changedNs, mode, size, digest } = this.#request;
    const old = this.#read(this.#target);
    const isSame =
      String(old.info.ino) === inode &&
      String(old.info.mtimeNs) === modifiedNs &&
      String(old.info.ctimeNs) === changedNs &&
      String(old.info.mode) === mode &&
      old.info.nlink === 1n &&
      old.info.size === BigInt(size) &&
      old.digest === digest;
    if (!isSame) throw changed();
    return old;
  }

  #read(name: string): Text {
    return readText(this.#folder, name, MAX_TEXT_BYTES);
  }

  /** Writes a new file. Only this user can open it, unless it gets the owner and the rights of `like`. */
  #write(name: string, content: Buffer, like?: BigIntStats): BigIntStats {
    using file = this.#folder.create(name);
    this.#staged.set(name, file.info.ino);
    writeFileSync(file.descriptor, content);
    if (like) {
      const { uid, gid } = file.info;
      if (uid !== like.uid || gid !== like.gid)
        fchownSync(file.descriptor, Number(like.uid), Number(like.gid));
      fchmodSync(file.descriptor, Number(like.mode & RIGHTS));
    }
    file.sync();
    return file.info;
  }
}

function holdFolder({ target, agentStage: stage }: LocalTextReplaceRequest): PosixFolder {
  const path = posix.dirname(target);
  if (!stage) return PosixFolder.at(path, 'reading');
  const { root, device, inode } = stage;
  return PosixFolder.within({ path: root, device, inode }, path, 'reading');
}

const isText = (found: Text, wanted: Text) =>
  found.info.ino === wanted.info.ino && found.digest === wanted.digest;

const outcomeUnknown = () => new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');

const receiptOf = ({ dev, ino, mtimeNs, ctimeNs, size }: BigIntStats): LocalFileReceipt => ({
  device: String(dev),
  inode: String(ino),
  modifiedNs: String(mtimeNs),
  changedNs: String(ctimeNs),
  size: String(size),
});
