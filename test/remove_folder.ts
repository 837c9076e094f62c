import { rmSync } from 'node:fs';

/**
 * Removes a folder with all that is in it, also while that still grows: a browser that has just been told to end makes
 * files for a moment, and so does a thread that opens a database.
 */
export function removeFolder(folder: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      // Its own retries never look for new files.
      rmSync(folder, { recursive: true, force: true });
      return;
    } catch (error) {
      if (attempt === 20) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
    }
  }
}
