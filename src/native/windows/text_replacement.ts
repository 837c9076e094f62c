import { createHash } from 'node:crypto';
import { closeSync, fsyncSync, openSync, unlinkSync, writeFileSync } from 'node:fs';
import { win32 } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import type {
  LocalFileReceipt,
  LocalTextInstallReceipt,
  LocalTextReplaceRequest,
} from '../../types/local_text_replacement';
import { copyAccessList } from './access_list';
import { HeldPath } from './held_path';
import { changed, requireFolder } from './identity';
import {
  ACCESS,
  ATTRIBUTE,
  attributes,
  changedNs,
  close,
  type Handle,
  information,
  type NodeInformation,
  open,
  read,
  renameNoReplace,
  replaceFile,
  SHARE,
} from './system_calls';

/** What can be edited as text at all. */
const MAX_TEXT_BYTES = 4 * 1024 * 1024;
/** What a request can carry, and what it can ask a copy of. */
const MAX_STAGED_BYTES = 64 * 1024;

interface Text {
  info: NodeInformation;
  digest: string;
  content: Buffer;
  receipt: LocalFileReceipt;
}

/** Never run. The old file is held against writers until the new one stands and has been looked at. */
export function replaceText(request: LocalTextReplaceRequest): LocalTextInstallReceipt | null {
  const folder = holdFolder(request);
  const replacement = new Replacement(request);
  try {
    requireFolder(folder.info, request);
    return request.create ? replacement.install() : replacement.replace();
  } catch (error) {
    throw replacement.isCommitted ? new LocalFileError('LOCAL_OPERATION_OUTCOME_UNKNOWN') : error;
  } finally {
    folder.close();
  }
}

class Replacement {
  readonly #request: LocalTextReplaceRequest;

  /** Whether a failure now leaves open which text stands. */
  isCommitted = false;

  constructor(request: LocalTextReplaceRequest) {
    this.#request = request;
  }

  install(): null {
    const { target, temporary } = this.#request;
    this.#readNext(temporary);
    const node = open(temporary, ACCESS.delete | ACCESS.readAttributes);
    try {
      renameNoReplace(node, target);
    } finally {
      close(node);
    }
    this.isCommitted = true;
    this.#readNext(target);
    return null;
  }

  replace(): LocalTextInstallReceipt | null {
    const { target, temporary, agentStage } = this.#request;
    const word = attributes(target);
    if (word & (ATTRIBUTE.readOnly | ATTRIBUTE.reparsePoint))
      throw new LocalFileError('LOCAL_FILE_READ_ONLY');
    const held = openText(target);
    let backup: Text | null = null;
    let next: Text;
    try {
      const old = readText(held);
      if (!this.#isOld(old) || old.info.links !== 1) throw changed();
      if (agentStage) backup = this.#stage(old, agentStage.contentBase64, agentStage.backup);
      next = this.#readNext(temporary);
      replaceFile(target, temporary, `${temporary}.backup`);
      this.isCommitted = true;
      if (!this.#isDisplaced(word)) this.#undo(next);
    } finally {
      close(held);
    }
    unlinkSync(`${temporary}.backup`);
    if (agentStage) return this.#receipts(next, backup);
    return null;
  }

  /** Writes the new text, and a copy of the old one where it is wanted. */
  #stage(old: Text, contentBase64: string, backup: string | null): Text | null {
    const content = Buffer.from(contentBase64, 'base64');
    if (content.length > MAX_STAGED_BYTES || old.content.length > MAX_STAGED_BYTES) throw changed();
    if (backup) {
      if (win32.dirname(backup) !== win32.dirname(this.#request.target)) throw changed();
      write(backup, old.content, () => copyAccessList(this.#request.target, backup));
    }
    write(this.#request.temporary, content);
    return backup ? readPath(backup) : null;
  }

  /** Whether the old file is what has gone to the backup's name. */
  #isDisplaced(word: number): boolean {
    const path = `${this.#request.temporary}.backup`;
    return attributes(path) === word && this.#isOld(readPath(path));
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
    const copy =
      backup && this.#request.agentStage?.backup ? readPath(this.#request.agentStage.backup) : null;
    if (copy?.info.inode !== backup?.info.inode || copy?.digest !== backup?.digest) throw changed();
    return { installed: installed.receipt, backup: copy?.receipt ?? null };
  }

  #isOld({ info, digest }: Text): boolean {
    const { inode, modifiedNs, size, digest: expected } = this.#request;
    const isSameNode = info.inode === inode && info.modifiedNs === modifiedNs && info.size === String(size);
    return isSameNode && digest === expected;
  }

  #readNext(path: string): Text {
    const text = readPath(path);
    if (text.digest !== this.#request.nextDigest) throw changed();
    return text;
  }
}

function holdFolder({ target, agentStage: stage }: LocalTextReplaceRequest): HeldPath {
  let isWithinRoot = !stage;
  const folder = new HeldPath(win32.dirname(target), (path, info) => {
    if (!stage || folderKey(path) !== folderKey(stage.root)) return;
    if (info.inode !== stage.inode || info.device !== stage.device) throw changed();
    isWithinRoot = true;
  });
  if (isWithinRoot) return folder;
  folder.close();
  throw changed();
}

const folderKey = (path: string) => path.replace(/\\+$/, '').toLowerCase();

/** Nobody can write to it while it is open. */
const openText = (path: string) => open(path, ACCESS.read | ACCESS.readAttributes, SHARE.read | SHARE.delete);

function readPath(path: string): Text {
  const file = openText(path);
  try {
    return readText(file);
  } finally {
    close(file);
  }
}

function readText(file: Handle): Text {
  const info = information(file);
  if (Number(info.size) > MAX_TEXT_BYTES) throw changed();
  const content = read(file, Number(info.size));
  const { device, inode, modifiedNs, size } = info;
  return {
    info,
    content,
    digest: createHash('sha256').update(content).digest('hex'),
    receipt: { device, inode, modifiedNs, changedNs: changedNs(file), size },
  };
}

function write(path: string, content: Buffer, beforeContent?: () => void): void {
  const file = openSync(path, 'wx');
  try {
    beforeContent?.();
    writeFileSync(file, content);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
