/** The installed copy of the program, and how it gets a newer build. */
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

/** Comes with every released copy; a copy without it is somebody's working tree and is never changed. */
const UPDATE_KEY = 'update_key.pem';
/** What a release may take to load its compiled packages on a busy machine. */
const CHECK_MS = 60_000;

export interface Installation {
  folder: string;
  publicKey: string;
}

export function findInstallation({ appPath, resourcesPath }: ShellFacts): Installation | null {
  const key = join(resourcesPath, UPDATE_KEY);
  return existsSync(key) ? { folder: appPath, publicKey: readFileSync(key, 'utf8') } : null;
}

/** The next start then tries the release. Whatever is wrong with it, nothing of the installed copy has changed. */
export async function install(archive: string, { folder }: Installation): Promise<void> {
  const dist = join(folder, 'dist');
  dropBrokenOff(dist);
  // On the same disk, so that one rename puts it in place.
  const release = await mkdtemp(join(dist, `${UNPACKED}${process.pid}-`));
  try {
    // Otherwise a file that can't be written, as on a full disk, would only be missing.
    await extract({ file: archive, cwd: release, strict: true });
    await requireRunnable(release);
    // After a power cut, the files of a build that has just taken its place could be empty. Other systems go without.
    await promisify(execFile)('sync', ['-f', release]).catch(() => {});
    addRelease(release, folder);
  } finally {
    // After a failure, some of the files are still being written.
    const patience = { recursive: true, force: true, maxRetries: 10 };
    await Promise.all([archive, release].map((path) => rm(path, patience)));
  }
}

/** Made for a newer system, it would end without a word once it is all that is left. */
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
