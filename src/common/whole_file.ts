import {
  closeSync,
  fsyncSync,
  openSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { draftNameOf } from './beside_name';
import { systemPath, textOfPath } from './byte_names';

/**
 * Replaces the text of a file, which only its owner can read. The text is on the disk before this returns,
 * and after a crash the file has either the old text or the new one. If the path is a link, the link stays,
 * and its target gets the text.
 */
export function writeWholeFile(path: string, text: string): void {
  const target = followLink(path);
  const file = systemPath(target);
  const draft = systemPath(join(dirname(target), draftNameOf(basename(target))));
  try {
    rmSync(draft, { force: true });
    const handle = openSync(draft, 'wx', 0o600);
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

/** The file that a path leads to, even if it doesn't exist yet. */
function followLink(path: string): string {
  try {
    return textOfPath(realpathSync(systemPath(path), 'buffer'));
  } catch {
    // There is no file yet, at the path itself or at the target of the link.
    try {
      return resolve(dirname(path), textOfPath(readlinkSync(systemPath(path), 'buffer')));
    } catch {
      return path;
    }
  }
}
