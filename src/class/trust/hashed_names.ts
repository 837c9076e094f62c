import { createHmac } from 'node:crypto';
import type { Worker } from 'node:worker_threads';
import { startThread } from '../../common/thread';

export interface HashedName {
  name: string;
  hashes: string[];
}

/** The hashes in the list that belong to this name. Each has its own salt, so all have to be tried. */
export function hashesOf(name: string, hashes: string[]): string[] {
  return hashes.filter((one) => {
    const [salt = '', hash = ''] = one.slice(3).split('|');
    return createHmac('sha1', Buffer.from(salt, 'base64')).update(name).digest('base64') === hash;
  });
}

/**
 * The server names of which only a hash is stored. Trying ten thousand takes 20 ms, so each name is looked up
 * once.
 */
export class HashedNames {
  private readonly found = new Map<string, string[]>();
  private readonly waiting = new Map<string, (() => void)[]>();
  private thread: Worker | undefined;

  constructor(readonly hashes: string[]) {}

  /** If the name hasn't been looked up yet, all hashes are tried right here. */
  find(name: string): string[] {
    const found = this.found.get(name) ?? hashesOf(name, this.hashes);
    this.found.set(name, found);
    return found;
  }

  /** Looks up a name in a thread, so that no terminal has to wait. */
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
    // If the thread fails, `find` tries the hashes itself.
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
