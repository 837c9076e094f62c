import { createHash } from 'node:crypto';
import type { NodeMetadata } from '../../local/tree_stamp';
import type { NodeKind } from './node_kind';

interface StandingFacts {
  kind: NodeKind;
  metadata: NodeMetadata;
  /** Where it leads, if it is a link. */
  link: string | null;
}

const digestOf = (path: string, { kind, metadata, link }: StandingFacts) =>
  createHash('sha256')
    .update(JSON.stringify([path, kind, metadata, link]))
    .digest();

/** So much is enough to tell one from all others. */
const shortened = (digest: Buffer) => digest.toString('latin1', 0, 12);

/** What stands in a folder in the way of something that goes there, each thing as it was when somebody looked. */
export class StandingFiles {
  /** A digest of each thing, by its path in the folder. */
  private readonly digests = new Map<string, string>();
  /** The sum of all digests: their order makes no difference to it. */
  private sum = 0n;

  add(path: string, facts: StandingFacts): void {
    const digest = digestOf(path, facts);
    this.digests.set(path, shortened(digest));
    this.sum = BigInt.asUintN(256, this.sum + BigInt(`0x${digest.toString('hex')}`));
  }

  /** Whether this stood there already, just as it is. */
  has(path: string, facts: StandingFacts): boolean {
    return this.digests.get(path) === shortened(digestOf(path, facts));
  }

  /** What has come or changed since somebody else looked, by its path in the folder. */
  newerThan(earlier: StandingFiles): string[] {
    const isNew = ([path, digest]: [string, string]) => earlier.digests.get(path) !== digest;
    return [...this.digests].filter(isNew).map(([path]) => path);
  }

  /** Differs as soon as anything does. */
  toString(): string {
    return `${this.digests.size}:${this.sum.toString(16)}`;
  }

  toJSON(): string {
    return this.toString();
  }
}
