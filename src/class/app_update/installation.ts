/** Finds the installed copy of the program, and adds newer builds to it. */
import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { extract } from 'tar';
import { addRelease, dropBrokenOff, readEntry, UNPACKED } from '../../common/builds';
import { Refusal, reasonIn } from '../../common/errors';
import { say } from '../../common/say';
import type { ShellFacts } from '../../shell/types';

/**
 * This key is part of every released copy. A copy without it is a developer's working tree, and is never
 * changed.
 */
const UPDATE_KEY = 'update_key.pem';
/** The time in which a release must load its compiled packages, even on a busy machine. */
const CHECK_MS = 60_000;

export interface Installation {
  folder: string;
  publicKey: string;
}

export function findInstallation({ appPath, resourcesPath }: ShellFacts): Installation | null {
  const key = join(resourcesPath, UPDATE_KEY);
  return existsSync(key) ? { folder: appPath, publicKey: readFileSync(key, 'utf8') } : null;
}

/**
 * Unpacks a release and adds it, so that the next start tries it. If anything is wrong with it, the installed
 * copy stays as it was.
 */
export async function install(archive: string, { folder }: Installation): Promise<void> {
  const dist = join(folder, 'dist');
  dropBrokenOff(dist);
  // The folder is on the same disk, so that the release can be put in place by renaming it.
  const release = await mkdtemp(join(dist, `${UNPACKED}${process.pid}-`));
  try {
    // Without `strict`, a file that can't be written, for example on a full disk, would just be missing.
    await extract({ file: archive, cwd: release, strict: true });
    await requireRunnable(release);
    // Without this, a power cut could leave empty files in the new build. On systems that lack the command it
    // is skipped.
    await promisify(execFile)('sync', ['-f', release]).catch(() => {});
    addRelease(release, folder);
  } finally {
    // After an error, some files may still be being written, so the removal is repeated.
    const patience = { recursive: true, force: true, maxRetries: 10 };
    await Promise.all([archive, release].map((path) => rm(path, patience)));
  }
}

/**
 * Checks that the release can run here. One made for a newer system would end without a message, and the old
 * build may be gone by then.
 */
async function requireRunnable(release: string): Promise<void> {
  const [node = '', name = ''] = readEntry(join(release, 'dist'), 'current').split('\n');
  const check = join(release, 'dist', name, 'main', 'build_check.cjs');
  try {
    await promisify(execFile)(join(release, node), [check], { timeout: CHECK_MS });
  } catch (error) {
    const { stderr = '', signal, message } = error as Error & { stderr?: string; signal?: string };
    const reason = reasonIn(stderr) || signal || message;
    throw new Refusal(say('UPDATE_NOT_RUNNABLE', { reason }));
  }
}
