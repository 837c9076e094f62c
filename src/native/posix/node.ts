import { type BigIntStats, closeSync, fchmodSync, fstatSync, fsyncSync } from 'node:fs';
import { type HeldNode, isSupported } from '../held_folder';
import { becomeLike, keepFacts, unlessRefused } from '../node_facts';
import { copyExtendedAttributes, keepExtendedAttributes } from './extended_attributes';
import { setTimes } from './system_calls';

const isLinux = process.platform === 'linux';

/** Something that is held open until its block ends. */
export class PosixNode implements HeldNode {
  constructor(readonly descriptor: number) {}

  get info(): BigIntStats {
    return fstatSync(this.descriptor, { bigint: true });
  }

  /** Makes a file durable, or a folder with its names. The folder must have been opened for `reading`. */
  sync(): void {
    isSupported(() => fsyncSync(this.descriptor));
  }

  setRights(rights: number): void {
    unlessRefused(() => fchmodSync(this.descriptor, rights));
  }

  becomeLike({ descriptor }: { descriptor: number }): boolean {
    return becomeLike(this.descriptor, descriptor, isLinux ? copyExtendedAttributes : () => {});
  }

  keepFactsOf(other: HeldNode, info: BigIntStats): void {
    keepFacts(this.descriptor, info, () => {
      if (isLinux && other instanceof PosixNode) keepExtendedAttributes(other.descriptor, this.descriptor);
    });
    unlessRefused(() => setTimes(this.descriptor, info.atimeNs, info.mtimeNs));
  }

  [Symbol.dispose](): void {
    closeSync(this.descriptor);
  }
}
