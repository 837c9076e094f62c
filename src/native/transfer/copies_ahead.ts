import { fsync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { HoldFolder } from '../held_folder';
import { FileCopy } from './copy_file';
import type { Ledger } from './ledger';
import { lookUp, Place } from './place';
import type { FoundNode, SourceNode } from './scan';

/** As many calls as the helper's threads make side by side. */
const AT_ONCE = 16;
/** So little that even a slow disk has it before somebody takes the silence for a hung one. */
const BYTES_AT_ONCE = 1024 * 1024;

const flush = promisify(fsync);

/**
 * The copy of a small file spends most of its time waiting for the disk, which takes hardly longer for many at
 * once. So files whose names are free are written and flushed some at a time, ahead of their turn. In its turn
 * each is proved and gets its name, or fails, as any other.
 */
export class CopiesAhead implements Disposable {
  /** By the id of the file's item. */
  readonly #copies = new Map<string, FileCopy>();

  constructor(
    private readonly hold: HoldFolder,
    /** All that goes into the folder, in its order. */
    private readonly nodes: SourceNode[],
    private readonly to: Place,
    private readonly ledger: Ledger,
  ) {}

  /** Null for a file that has to be copied now. */
  async take({ itemId }: SourceNode): Promise<FileCopy | null> {
    if (this.#copies.size === 0) await this.#write(this.#filesFrom(itemId));
    const copy = this.#copies.get(itemId) ?? null;
    this.#copies.delete(itemId);
    return copy;
  }

  #filesFrom(itemId: string): FoundNode[] {
    const start = this.nodes.findIndex((node) => node.itemId === itemId);
    const files: FoundNode[] = [];
    let room = BYTES_AT_ONCE;
    for (const node of this.nodes.slice(start, start + AT_ONCE)) {
      const { found, errorCode } = node;
      if (!found?.info.isFile() || errorCode || lookUp(this.to, basename(node.path))) continue;
      room -= Number(found.info.size);
      if (room < 0) break;
      files.push({ ...node, found });
    }
    return files;
  }

  async #write(files: FoundNode[]): Promise<void> {
    if (files.length < 2) return;
    const parts = files.map((file) => ({ file, name: this.ledger.newName(this.to.path, 'part') }));
    await this.ledger.tell();
    await Promise.all(parts.map((part) => this.#writeOne(part)));
  }

  async #writeOne({ file, name }: { file: FoundNode; name: string }): Promise<void> {
    try {
      using from = Place.at(this.hold, dirname(file.path));
      const copy = FileCopy.open(file, from, this.to, name);
      this.#copies.set(file.itemId, copy);
      await copy.write(() => undefined);
      await flush(copy.part.descriptor);
    } catch {
      // It is copied again in its turn, which then tells what is wrong.
      this.#discard(file.itemId, name);
    }
  }

  /** Nothing of it stays, since nothing has been told of it. */
  #discard(itemId: string, name: string): void {
    const copy = this.#copies.get(itemId);
    this.#copies.delete(itemId);
    try {
      if (copy && this.to.folder.lstat(name).ino === copy.part.info.ino) this.to.folder.unlink(name);
      this.ledger.markWhole(join(this.to.path, name));
    } catch {
      // Then it stays known, as every other one that is left.
    } finally {
      copy?.[Symbol.dispose]();
    }
  }

  [Symbol.dispose](): void {
    for (const [itemId, { partName }] of this.#copies) this.#discard(itemId, partName);
  }
}
