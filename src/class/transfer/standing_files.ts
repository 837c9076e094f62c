import { createHash } from 'node:crypto';
import type { NodeMetadata } from '../../local/tree_stamp';
import type { NodeKind } from './node_kind';

interface StandingFacts {
  kind: NodeKind;
  metadata: NodeMetadata;
  /** The path that it holds, if it is a link. */
  link: string | null;
}

interface StandingFile {
  digest: string;
  /** When the file was last changed, in milliseconds since 1970 by the clock of the machine that it is on. */
  changed: number;
}

/** So many bytes of a digest are enough to tell it from all others. */
const DIGEST_BYTES = 12;

const digestOf = (path: string, { kind, metadata, link }: StandingFacts) =>
  createHash('sha256')
    .update(JSON.stringify([path, kind, metadata, link]))
    .digest()
    .toString('latin1', 0, DIGEST_BYTES);

/** The files in a folder that are in the way of others that go there, each as it was when somebody looked. */
export class StandingFiles {
  /** The files by their paths in the folder. */
  private readonly files = new Map<string, StandingFile>();
  /** The sum of all digests: their order makes no difference to it. */
  private sum = 0n;

  add(path: string, facts: StandingFacts, changed: number): void {
    this.put(path, { digest: digestOf(path, facts), changed });
  }

  /** Tells whether a file was there already, just as it is now. */
  has(path: string, facts: StandingFacts): boolean {
    return this.files.get(path)?.digest === digestOf(path, facts);
  }

  /** The paths of the files that have come or changed since `earlier`. */
  newerThan(earlier: StandingFiles): string[] {
    const isNew = ([path, { digest }]: [string, StandingFile]) => earlier.files.get(path)?.digest !== digest;
    return [...this.files].filter(isNew).map(([path]) => path);
  }

  /** Only those of the files that haven't changed after a time. */
  asOld(time: number): StandingFiles {
    const old = new StandingFiles();
    for (const [path, file] of this.files) if (file.changed <= time) old.put(path, file);
    return old;
  }

  /** A text that differs as soon as any of the files does. */
  toString(): string {
    return `${this.files.size}:${this.sum.toString(16)}`;
  }

  toJSON(): string {
    return this.toString();
  }

  private put(path: string, file: StandingFile): void {
    this.files.set(path, file);
    this.sum += BigInt(`0x${Buffer.from(file.digest, 'latin1').toString('hex')}`);
  }
}
