/**
 * Gives a run a temporary folder of its own, which goes with all that killed programs have left in it. As in the
 * system's, every user can make files there: some tests start programs as somebody else.
 */
import { chmodSync, mkdtempSync, readdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { removeFolder } from './remove_folder';

const OPEN_TO_ALL = 0o1777;
const MAY_ENTER = 0o001;

export default function openOwnFolder(): (() => void) | undefined {
  // Each project of a run asks for it.
  if (basename(tmpdir()).startsWith('kv-run-')) return undefined;
  const parent = canAllEnter(tmpdir()) ? tmpdir() : '/tmp';
  for (const name of readdirSync(parent)) if (isLeft(name)) remove(join(parent, name));
  const folder = mkdtempSync(join(parent, `kv-run-${process.pid}-`));
  chmodSync(folder, OPEN_TO_ALL);
  process.env.TMPDIR = folder;
  return () => remove(folder);
}

function canAllEnter(folder: string): boolean {
  const isOpen = (statSync(folder).mode & MAY_ENTER) !== 0;
  return isOpen && (dirname(folder) === folder || canAllEnter(dirname(folder)));
}

/** Whether a folder was left behind by a run that was killed. */
function isLeft(name: string): boolean {
  const [, run] = /^kv-run-(\d+)-/.exec(name) ?? [];
  try {
    if (run) process.kill(Number(run), 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH';
  }
}

function remove(folder: string): void {
  try {
    removeFolder(folder);
  } catch (error) {
    // Something may still be mounted there.
    console.error(error);
  }
}
