import { fsync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { promisify } from 'node:util';
import type { HeldFolder, HoldFolder } from '../held_folder';
import { FileCopy } from './file_copy';
import type { TransferRequest } from './messages';
import type { FoundNode, SourceNode } from './scan';
import { lookUp, TransferFolder, type Workplace } from './transfer_folder';

/** Files that are copied at once: as many as the helper's threads work on side by side. */
const AT_ONCE = 16;
/**
 * Most bytes that are copied at once. Even a slow disk has so little before its silence is taken for a fault.
 */
const BYTES_AT_ONCE = 1024 * 1024;

const flush = promisify(fsync);

/**
 * The copy of a small file spends most of its time waiting for the disk, which takes hardly longer for many at
 * once. So files whose names are free are written and flushed some at a time, ahead of their turn. In its turn
 * each is proved and gets its name, or fails, as any other.
 */
export class CopiesAhead implements Disposable {
  /** Each copy under the id of its file's item. */
  readonly #copies = new Map<string, FileCopy>();
  readonly #places: Map<string, number>;

  constructor(
    private readonly hold: HoldFolder,
    /** All that goes into the folder, in the order in which it is put there. */
    private readonly nodes: SourceNode[],
    private readonly to: Workplace,
    private readonly operation: TransferRequest['operation'],
  ) {
    this.#places = new Map(nodes.map(({ itemId }, place) => [itemId, place]));
  }

  /** The copy that was written ahead; null for a file that has to be copied now. */
  async take({ itemId }: SourceNode): Promise<FileCopy | null> {
    if (this.#copies.size === 0) await this.#write(this.#filesFrom(itemId));
    const copy = this.#copies.get(itemId) ?? null;
    this.#copies.delete(itemId);
    return copy;
  }

  #filesFrom(itemId: string): FoundNode[] {
    const start = this.#places.get(itemId) ?? this.nodes.length;
    const files: FoundNode[] = [];
    let room = BYTES_AT_ONCE;
    for (const node of this.nodes.slice(start, start + AT_ONCE)) {
      const { found, errorCode } = node;
      if (!found?.info.isFile() || errorCode || lookUp(this.to, basename(node.path))) continue;
      // Another name of the file may be there when its turn comes. Then it isn't copied, but gets a second
      // name.
      if (this.operation === 'move' && found.info.nlink > 1n) continue;
      room -= Number(found.info.size);
      if (room < 0) break;
      files.push({ ...node, found });
    }
    return files;
  }

  async #write(files: FoundNode[]): Promise<void> {
    if (files.length < 2) return;
    const work = await this.to.work();
    await Promise.all(files.map((file) => this.#writeOne(file, work)));
  }

  async #writeOne(file: FoundNode, work: HeldFolder): Promise<void> {
    try {
      using from = TransferFolder.at(this.hold, dirname(file.path));
      const copy = FileCopy.open(file, from, work, this.to.newName());
      this.#copies.set(file.itemId, copy);
      await copy.write(this.operation, () => undefined);
      await flush(copy.part.descriptor);
    } catch {
      // The file is copied again in its turn, which then tells what is wrong.
      this.#copies.get(file.itemId)?.[Symbol.dispose]();
      this.#copies.delete(file.itemId);
    }
  }

  [Symbol.dispose](): void {
    for (const copy of this.#copies.values()) copy[Symbol.dispose]();
  }
}
