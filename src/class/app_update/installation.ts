/** The installed copy of the program, and how a newer one takes its place. */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { extract } from 'tar';

/** Comes with every released copy; a copy without it is somebody's working tree and is never replaced. */
const UPDATE_KEY = 'resources/update_key.pem';
const REPLACE_SCRIPT = 'scripts/replace_installation.mjs';

export interface Installation {
  folder: string;
  publicKey: string;
}

export function findInstallation(appPath: string): Installation | null {
  const key = join(appPath, UPDATE_KEY);
  return existsSync(key) ? { folder: appPath, publicKey: readFileSync(key, 'utf8') } : null;
}

/** Unpacks beside the running copy, on the same disk, so that one rename puts it in place. */
export async function unpack(archive: string, installation: Installation): Promise<string> {
  const folder = `${installation.folder}.new`;
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder);
  try {
    // Otherwise a file that can't be written, as on a full disk, would only be missing.
    await extract({ file: archive, cwd: folder, strict: true });
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  } finally {
    await rm(archive, { force: true });
  }
  return folder;
}

/**
 * Exchanges the copies once this process has ended, and starts the new one with the arguments, if any are
 * given. Whatever runs must not stand in either folder, so Node and the script are copied out first.
 */
export async function replaceOnExit(
  installation: Installation,
  newFolder: string,
  restartWith: string[] | null,
): Promise<void> {
  const workplace = await mkdtemp(join(tmpdir(), 'kv-term-update-'));
  const node = join(workplace, basename(process.execPath));
  const script = join(workplace, basename(REPLACE_SCRIPT));
  await copyFile(process.execPath, node);
  await copyFile(join(newFolder, REPLACE_SCRIPT), script);
  const then = restartWith ? 'restart' : 'stay';
  const args = [script, String(process.pid), installation.folder, newFolder, then, workplace];
  args.push(...(restartWith ?? []));
  process.once('exit', () => {
    spawn(node, args, { cwd: workplace, detached: true, stdio: 'ignore' }).unref();
  });
}
