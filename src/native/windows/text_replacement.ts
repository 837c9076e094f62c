import { closeSync, existsSync, fstatSync, fsyncSync, openSync, unlinkSync, writeFileSync } from 'node:fs';
import { win32 } from 'node:path';
import { sha256 } from '../../common/digest';
import { MAX_CHANGED_BYTES } from '../../local/changed_file_limit';
import { LocalError } from '../../local/local_error';
import type {
  LocalFileReceipt,
  LocalTextInstallReceipt,
  LocalTextReplaceRequest,
} from '../../types/local_text_replacement';
import { changed, requireFolder } from '../identity';
import { copyAccessList } from './access_list';
import { ATTRIBUTE } from './attribute_bits';
import { WindowsFolder } from './folder';
import { ACCESS, attributesOf, HeldNode, type NodeInformation, replaceFile, SHARE } from './node';

/** Longest text that can be edited at all. */
const MAX_TEXT_BYTES = 4 * 1024 * 1024;

interface Text {
  info: NodeInformation;
  digest: string;
  content: Buffer;
  receipt: LocalFileReceipt;
}

/**
 * Replaces a text file. The old file is held against writers until the new one stands and has been looked at.
 * Untested: this has never run.
 */
export async function replaceText(request: LocalTextReplaceRequest): Promise<LocalTextInstallReceipt | null> {
  using folder = holdFolder(request);
  const replacement = new Replacement(request);
  try {
    requireFolder(folder, request);
    return request.create ? replacement.install() : replacement.replace();
  } catch (error) {
    if (replacement.isCommitted) throw outcomeUnknown();
    const isRefusal = !(error instanceof LocalError) || error.code !== 'LOCAL_OPERATION_OUTCOME_UNKNOWN';
    if (isRefusal) replacement.removeStaged();
    throw error;
  }
}

class Replacement {
  readonly #request: LocalTextReplaceRequest;

  /** The paths of the files that were made here, and the inode number of each, by which it is known again. */
  readonly #staged = new Map<string, string>();

  /** Whether a failure now leaves open which text stands. */
  isCommitted = false;

  constructor(request: LocalTextReplaceRequest) {
    this.#request = request;
  }

  install(): LocalTextInstallReceipt | null {
    const { target, temporary, agentStage } = this.#request;
    if (agentStage) this.#write(temporary, Buffer.from(agentStage.contentBase64, 'base64'));
    const next = this.#readNext(temporary);
    using node = new HeldNode(temporary, ACCESS.delete | ACCESS.readAttributes);
    node.rename(target);
    this.isCommitted = true;
    if (agentStage) return this.#receipts(next, null);
    this.#readNext(target);
    return null;
  }

  /**
   * Deletes the files that were made here, which nobody needs after a refusal. Another file that has such a
   * name by now stays.
   */
  removeStaged(): void {
    for (const [path, inode] of this.#staged) {
      try {
        if (existsSync(path) && textOf(path).info.inode === inode) unlinkSync(path);
      } catch {
        throw outcomeUnknown();
      }
    }
  }

  replace(): LocalTextInstallReceipt | null {
    const { target, temporary, agentStage } = this.#request;
    const attributes = attributesOf(target);
    if (attributes & (ATTRIBUTE.readOnly | ATTRIBUTE.reparsePoint))
      throw new LocalError('LOCAL_FILE_READ_ONLY');
    using held = new HeldText(target);
    const old = held.text;
    if (!this.#isOld(old) || old.info.links !== 1) throw changed();
    const backup = agentStage ? this.#stage(old, agentStage.contentBase64, agentStage.backup) : null;
    const next = this.#readNext(temporary);
    replaceFile(target, temporary, `${temporary}.backup`);
    this.isCommitted = true;
    if (!this.#isDisplaced(attributes)) this.#undo(next);
    unlinkSync(`${temporary}.backup`);
    return agentStage ? this.#receipts(next, backup) : null;
  }

  /** Writes the new text, and a copy of the old one where it is wanted. */
  #stage(old: Text, contentBase64: string, backup: string | null): Text | null {
    const content = Buffer.from(contentBase64, 'base64');
    if (content.length > MAX_CHANGED_BYTES || old.content.length > MAX_CHANGED_BYTES) throw changed();
    if (backup) {
      if (win32.dirname(backup) !== win32.dirname(this.#request.target)) throw changed();
      this.#write(backup, old.content, () => copyAccessList(this.#request.target, backup));
    }
    this.#write(this.#request.temporary, content);
    return backup ? textOf(backup) : null;
  }

  #write(path: string, content: Buffer, beforeContent?: () => void): void {
    const file = openSync(path, 'wx');
    try {
      this.#staged.set(path, String(fstatSync(file, { bigint: true }).ino));
      beforeContent?.();
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
  }

  /** Whether the old file is what has gone to the backup's name. */
  #isDisplaced(attributes: number): boolean {
    const path = `${this.#request.temporary}.backup`;
    return attributesOf(path) === attributes && this.#isOld(textOf(path));
  }

  /** Somebody has been faster: their file gets its name back. */
  #undo(next: Text): never {
    const { target, temporary } = this.#request;
    if (this.#readNext(target).info.inode !== next.info.inode) throw changed();
    replaceFile(target, `${temporary}.backup`, `${temporary}.rollback`);
    if (this.#readNext(`${temporary}.rollback`).info.inode !== next.info.inode) throw changed();
    unlinkSync(`${temporary}.rollback`);
    this.isCommitted = false;
    throw changed();
  }

  #receipts(next: Text, backup: Text | null): LocalTextInstallReceipt {
    const installed = this.#readNext(this.#request.target);
    if (installed.info.inode !== next.info.inode) throw changed();
    const copy = backup && this.#request.agentStage?.backup ? textOf(this.#request.agentStage.backup) : null;
    if (copy?.info.inode !== backup?.info.inode || copy?.digest !== backup?.digest) throw changed();
    return { installed: installed.receipt, backup: copy?.receipt ?? null };
  }

  #isOld({ info, digest }: Text): boolean {
    const { inode, modifiedNs, size, digest: expected } = this.#request;
    const isSameNode = info.inode === inode && info.modifiedNs === modifiedNs && info.size === String(size);
    return isSameNode && digest === expected;
  }

  #readNext(path: string): Text {
    const text = textOf(path);
    if (text.digest !== this.#request.nextDigest) throw changed();
    return text;
  }
}

function holdFolder({ target, agentStage: stage }: LocalTextReplaceRequest): WindowsFolder {
  const path = win32.dirname(target);
  if (!stage) return new WindowsFolder(path);
  const { root, device, inode } = stage;
  return new WindowsFolder(path, { path: root, device, inode });
}

/** A text file to which nobody can write while it is held. It can still be renamed and deleted. */
class HeldText extends HeldNode {
  constructor(path: string) {
    super(path, ACCESS.read | ACCESS.readAttributes, SHARE.read | SHARE.delete);
  }

  get text(): Text {
    const { info, changedNs } = this;
    if (Number(info.size) > MAX_TEXT_BYTES) throw changed();
    const content = this.read(Number(info.size));
    const { device, inode, modifiedNs, size } = info;
    return {
      info,
      content,
      digest: sha256(content),
      receipt: { device, inode, modifiedNs, changedNs, size },
    };
  }
}

function textOf(path: string): Text {
  using file = new HeldText(path);
  return file.text;
}

const outcomeUnknown = () => new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
