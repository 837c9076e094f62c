import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';

/**
 * Replaces a file's text for its owner alone. It is on the disk before this returns, and a crash leaves
 * the old text or the new one, never a part.
 */
export function writeWholeFile(file: string, text: string): void {
  // Always the same name: what a killed process has left is written over, never heaped up.
  const draft = `${file}.tmp`;
  try {
    const handle = openSync(draft, 'w', 0o600);
    try {
      writeFileSync(handle, text);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}
