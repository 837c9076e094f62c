import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildFolder } from '../common/builds';
import { isDiskFull, messageOf } from '../common/errors';
import { say } from '../common/say';
import { reasonOf } from '../common/tell_failure';

/** The errors when a package is missing, was made for another version of Node, or needs a newer system. */
const UNLOADABLE = ['ERR_DLOPEN_FAILED', 'MODULE_NOT_FOUND', 'ERR_MODULE_NOT_FOUND'];

/** The errors when a file or database belongs to another user. */
const CLOSED = ['EACCES', 'EPERM', 'SQLITE_CANTOPEN', 'SQLITE_READONLY'];

/** Explains why the program can't start, and what helps if the error doesn't say that. */
export function explainFailure(error: unknown, userData = ''): string {
  // The other lines list the modules that need the missing one.
  const [reason = ''] = messageOf(error).split('\n');
  const { code = '' } = error as { code?: string };
  if (isDiskFull(error)) return reasonOf(error);
  const foreign = CLOSED.includes(code) && userData && findForeignFile(userData);
  if (foreign) return say('DATA_OF_OTHERS', { file: foreign, folder: userData });
  if (!UNLOADABLE.includes(code)) return messageOf(error);
  const isReleased = existsSync(join(buildFolder, 'resources', 'update_key.pem'));
  const folder = resolve(buildFolder, '../..');
  return isReleased ? say('PARTS_UNFIT', { reason }) : say('PARTS_OUTDATED', { reason, folder });
}

/**
 * Finds a file in the data folder that belongs to another user. After the program was once started as root,
 * some belong to root.
 */
function findForeignFile(userData: string): string | undefined {
  const user = process.getuid?.();
  // On Windows files have no such owner.
  if (user === undefined) return undefined;
  const folders = [userData, join(userData, 'db')].filter((folder) => existsSync(folder));
  const files = folders.flatMap((folder) => readdirSync(folder).map((name) => join(folder, name)));
  return files.find((file) => (lstatSync(file, { throwIfNoEntry: false })?.uid ?? user) !== user);
}
