import { randomUUID } from 'node:crypto';
import { lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { holdsBytes, systemPath } from '../../common/byte_names';
import { trashInfo } from '../../common/trash_info';
import { type RunTool, runTool } from './tools';
import { moveToWindowsRecycleBin } from './windows_recycle_bin';

/**
 * Moves a file or folder to the recycle bin, and for a link the link itself. If this fails, the item is still
 * in its place, since nothing is ever copied or deleted here.
 */
export async function moveToRecycleBin(
  path: string,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'linux') await moveToTrash(path);
  else if (platform === 'darwin')
    await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MACOS_SCRIPT, path]);
  else await moveToWindowsRecycleBin(path, run);
}

const MACOS_SCRIPT = `
function run([path]) {
  ObjC.import('Foundation');
  const item = $.NSURL.fileURLWithPath(path);
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(item, null, null))
    throw new Error('The item could not be moved.');
}`;

/**
 * Moves an item to the trash folder that all Linux desktops share. A text file beside it says where the item
 * was.
 */
async function moveToTrash(path: string): Promise<void> {
  const { dev } = await lstat(systemPath(path));
  const home = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'Trash');
  await mkdir(home, { recursive: true, mode: 0o700 });
  const isAtHome = (await lstat(home)).dev === dev;
  const top = isAtHome ? '/' : await topOfVolume(path, dev);
  const trash = isAtHome ? home : await trashOfVolume(top);
  for (const folder of ['files', 'info']) await mkdir(join(trash, folder), { recursive: true, mode: 0o700 });

  const origin = isAtHome ? path : relative(top, path);
  const name = basename(path);
  const { info, place } = await reserve(trash, holdsBytes(name) ? randomUUID() : name, trashInfo(origin));
  try {
    await rename(systemPath(path), place);
  } catch (error) {
    await rm(info, { force: true });
    throw error;
  }
}

async function topOfVolume(path: string, device: number): Promise<string> {
  const parent = dirname(path);
  if (parent === path || (await lstat(systemPath(parent))).dev !== device) return path;
  return topOfVolume(parent, device);
}

/**
 * The trash folder of another volume, which is either shared by all users or one for each. Neither may be a
 * link that leads elsewhere.
 */
async function trashOfVolume(top: string): Promise<string> {
  const user = process.getuid?.();
  const shared = await lstat(join(top, '.Trash')).catch(() => null);
  const isSafe = shared?.isDirectory() && (shared.mode & STICKY) !== 0;
  const trash = isSafe ? join(top, '.Trash', String(user)) : join(top, `.Trash-${user}`);
  await mkdir(trash, { recursive: true, mode: 0o700 });
  const found = await lstat(trash);
  if (!found.isDirectory() || found.uid !== user) throw new Error('回收站不属于当前用户');
  return trash;
}

/** The permission bit of folders in which only the owner of a file can remove it. */
const STICKY = 0o1000;

/**
 * Reserves a name in the trash by creating its text file. If the item's own name is taken or too long, it
 * gets a new one.
 */
async function reserve(trash: string, own: string, text: string): Promise<{ info: string; place: string }> {
  for (const name of [own, randomUUID()]) {
    const info = join(trash, 'info', `${name}.trashinfo`);
    const place = join(trash, 'files', name);
    try {
      await writeFile(info, text, { flag: 'wx', mode: 0o600 });
    } catch (error) {
      const { code = '' } = error as { code?: string };
      if (['EEXIST', 'ENAMETOOLONG'].includes(code)) continue;
      // On a full disk, the file was created but has no text.
      if (code === 'ENOSPC' || code === 'EDQUOT') await rm(info, { force: true });
      throw error;
    }
    const isTaken = await lstat(place).then(
      () => true,
      () => false,
    );
    if (!isTaken) return { info, place };
    await rm(info);
  }
  throw new Error('回收站中没有可用的名称');
}
