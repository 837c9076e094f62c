import { createHash } from 'node:crypto';
import type { NodeMetadata } from '../../local/tree_stamp';
import type { NodeKind } from './node_kind';

interface StandingFacts {
  kind: NodeKind;
  metadata: NodeMetadata;
  /** The path that it holds, if it is a link. */
  link: string | null;
}

const digestOf = (path: string, { kind, metadata, link }: StandingFacts) =>
  createHash('sha256')
    .update(JSON.stringify([path, kind, metadata, link]))
    .digest();

/** So many bytes of a digest are enough to tell it from all others. */
const shortened = (digest: Buffer) => digest.toString('latin1', 0, 12);

/** The files in a folder that are in the way of others that go there, each as it was when somebody looked. */
export class StandingFiles {
  /** A digest of each file's facts, by its path in the folder. */
  private readonly digests = new Map<string, string>();
  /** The sum of all digests: their order makes no difference to it. */
  private sum = 0n;

  add(path: string, facts: StandingFacts): void {
    const digest = digestOf(path, facts);
    this.digests.set(path, shortened(digest));
    this.sum = BigInt.asUintN(256, this.sum + BigInt(`0x${digest.toString('hex')}`));
  }

  /** Tells whether a file was there already, just as it is now. */
  has(path: string, facts: StandingFacts): boolean {
    return this.digests.get(path) === shortened(digestOf(path, facts));
  }

  /** The paths of the files that have come or changed since `earlier`. */
  newerThan(earlier: StandingFiles): string[] {
    const isNew = ([path, digest]: [string, string]) => earlier.digests.get(path) !== digest;
    return [...this.digests].filter(isNew).map(([path]) => path);
  }

  /** A text that differs as soon as any of the files does. */
  toString(): string {
    return `${this.digests.size}:${this.sum.toString(16)}`;
  }

  toJSON(): string {
    return this.toString();
  }
}
