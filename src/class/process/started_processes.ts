import type { ChildProcess } from 'node:child_process';

/**
 * Tells when all of these processes have ended, including those that were given up and that nobody else waits
 * for.
 */
export class StartedProcesses {
  private readonly ends: Promise<unknown>[] = [];

  add<Child extends ChildProcess>(child: Child): Child {
    this.ends.push(new Promise((resolve) => child.once('close', resolve)));
    return child;
  }

  async ended(): Promise<void> {
    await Promise.all(this.ends);
  }
}
