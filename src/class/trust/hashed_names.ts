import { createHmac } from 'node:crypto';
import type { Worker } from 'node:worker_threads';
import { startThread } from '../../common/thread';

export interface HashedName {
  name: string;
  hashes: string[];
}

/** Those of the hashed names that stand for this one. Each has a salt of its own, so that all have to be tried. */
export function hashesOf(name: string, hashes: string[]): string[] {
  return hashes.filter((one) => {
    const [salt = '', hash = ''] = one.slice(3).split('|');
    return createHmac('sha1', Buffer.from(salt, 'base64')).update(name).digest('base64') === hash;
  });
}

/** Names of servers that only their hash tells. Ten thousand take 20 ms to try, so each is looked up once. */
export class HashedNames {
  private readonly found = new Map<string, string[]>();
  private readonly waiting = new Map<string, (() => void)[]>();
  private thread: Worker | undefined;

  constructor(readonly hashes: string[]) {}

  /** Tries them here and now when nobody has looked the name up. */
  find(name: string): string[] {
    const found = this.found.get(name) ?? hashesOf(name, this.hashes);
    this.found.set(name, found);
    return found;
  }

  /** Has a thread try them, so that no terminal waits. */
  lookUp(name: string): Promise<void> {
    return new Promise((done) => {
      const waiting = this.waiting.get(name);
      if (waiting) waiting.push(done);
      else if (this.hashes.length === 0 || this.found.has(name)) done();
      else {
        this.waiting.set(name, [done]);
        this.thread ??= this.startThread();
        this.thread.postMessage(name);
      }
    });
  }

  private startThread(): Worker {
    const thread = startThread('hashed_names_thread', this.hashes);
    thread.on('message', ({ name, hashes }: HashedName) => {
      this.found.set(name, hashes);
      this.settle(name);
    });
    // Whoever has waited then tries them itself.
    thread.on('error', () => {
      for (const name of this.waiting.keys()) this.settle(name);
    });
    return thread;
  }

  private settle(name: string): void {
    for (const done of this.waiting.get(name) ?? []) done();
    this.waiting.delete(name);
    if (this.waiting.size > 0) return;
    void this.thread?.terminate();
    this.thread = undefined;
  }
}
