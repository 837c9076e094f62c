/**
 * Gives a run a temporary folder of its own, which goes with all that killed programs have left in it. As in the
 * system's, every user can make files there: some tests start programs as somebody else.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

const NAME = 'kv-run-';
const OPEN_TO_ALL = 0o1777;
const MAY_ENTER = 0o001;

export default function openOwnFolder(): (() => void) | undefined {
  // Each project of a run asks for it.
  if (basename(tmpdir()).startsWith(NAME)) return undefined;
  const folder = mkdtempSync(join(canAllEnter(tmpdir()) ? tmpdir() : '/tmp', NAME));
  chmodSync(folder, OPEN_TO_ALL);
  process.env.TMPDIR = folder;
  return () => {
    // A browser that was just killed still writes for a moment.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  };
}

function canAllEnter(folder: string): boolean {
  const isOpen = (statSync(folder).mode & MAY_ENTER) !== 0;
  return isOpen && (dirname(folder) === folder || canAllEnter(dirname(folder)));
}
