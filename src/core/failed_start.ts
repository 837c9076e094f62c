import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildFolder } from '../common/builds';
import { isDiskFull, messageOf } from '../common/errors';
import { say } from '../common/say';
import { reasonOf } from '../common/tell_failure';

/** A package is missing, was made for another Node, or needs a newer system. */
const UNLOADABLE = ['ERR_DLOPEN_FAILED', 'MODULE_NOT_FOUND', 'ERR_MODULE_NOT_FOUND'];

/** The errors of files and databases that belong to somebody else. */
const CLOSED = ['EACCES', 'EPERM', 'SQLITE_CANTOPEN', 'SQLITE_READONLY'];

/** Why the program can't start, and what helps where the error alone doesn't tell. */
export function explainFailure(error: unknown, userData = ''): string {
  // The other lines list the modules that have asked for the missing one.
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

/** Whoever has started the program as root once has files of root's in the data folder since. */
function findForeignFile(userData: string): string | undefined {
  const user = process.getuid?.();
  // Windows has no such owners.
  if (user === undefined) return undefined;
  const folders = [userData, join(userData, 'db')].filter((folder) => existsSync(folder));
  const files = folders.flatMap((folder) => readdirSync(folder).map((name) => join(folder, name)));
  return files.find((file) => (lstatSync(file, { throwIfNoEntry: false })?.uid ?? user) !== user);
}
