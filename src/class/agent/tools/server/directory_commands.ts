/** Commands that make and list folders. No tool uses them so far: those for folders work by SFTP. */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { validateFilePath } from './arguments';
import { entriesBelow, FILE_TYPES, firstOf, openFolder, parseEntries } from './directory_entries';
import { aboutPath } from './server_file';
import { filtered, giveUp } from './server_script';

/**
 * Larger limits are lowered to this without an error.
 */
const SSH_DIRECTORY_LIST_MAX_ENTRIES = 200;

/**
 * Makes one folder in an existing one. The script changes into that first, so that nobody can lead it
 * elsewhere by a link.
 */
export function buildDirectoryCreateCommand(path: unknown) {
  // "/a/b" gives an empty root and the names "a" and "b". A relative path has a root that isn't
  // empty, and a value that isn't text has none; both are left to `validateFilePath`.
  const [root, ...names] = typeof path === 'string' ? path.split('/') : [];
  // An empty name comes from "/", "/a/" or "/a//b".
  if (root === '' && names.includes('')) throw new Refusal(say('AGENT_FOLDER_NOT_PLAIN'));
  const folder = validateFilePath(path, say('AGENT_FOLDER_PATH'));
  const end = folder.lastIndexOf('/');
  // For "/a" the slash is at 0 and the slice is empty, so the parent is "/".
  const parentPath = folder.slice(0, end) || '/';
  const name = folder.slice(end + 1);
  // Comparing `realpath` with the given parent rules out links anywhere in it, and `pwd -P`
  // repeats the comparison after `cd`, in case the parent was exchanged in between. From there on
  // the relative name is used; its `./` keeps a leading dash from being read as an option. `mkdir`
  // has no `-p`, so it fails if the name was taken meanwhile.
  const command = `${aboutPath(folder)}
parent=${shellWord(parentPath)}
name=./${shellWord(name)}
[ -d "$parent" ] && [ ! -L "$parent" ] || ${giveUp(66, 'AGENT_PARENT_MISSING')}
canonical=$(realpath "$parent") || exit
[ "$canonical" = "$parent" ] || ${giveUp(65, 'AGENT_PARENT_NOT_REAL')}
[ ! -e "$path" ] && [ ! -L "$path" ] || ${giveUp(73, 'AGENT_PATH_TAKEN')}
cd -P -- "$parent" || exit
[ "$(pwd -P)" = "$parent" ] || ${giveUp(75, 'AGENT_PARENT_CHANGED')}
mkdir -- "$name" || exit
[ -d "$name" ] && [ ! -L "$name" ] || ${giveUp(75, 'AGENT_FOLDER_UNSAFE')}
created=$(realpath "$name") || exit
[ "$created" = "$path" ] || ${giveUp(75, 'AGENT_FOLDER_ELSEWHERE')}
mode=$(stat -c %a "$name") || exit
printf 'status=created\\npath=%s\\nmode=%s\\n' "$created" "$mode"`;
  return { path: folder, parentPath, name, command };
}

export function parseDirectoryCreateOutput(stdout: string) {
  // The mode has a fourth digit if a special bit is set, as in 2755. Output that doesn't match
  // leaves both values undefined and is refused.
  const [, path, mode] = /^status=created\npath=(\/[^\n]+)\nmode=([0-7]{3,4})\n?$/.exec(stdout) ?? [];
  if (!path || !mode) throw new Refusal(say('AGENT_MKDIR_UNREADABLE'));
  return { status: 'created', path, mode };
}

export function buildDirectoryListCommand(path: unknown, limit?: unknown) {
  const folder = validateFilePath(path, say('AGENT_FOLDER_PATH'));
  const count = normalizeLimit(limit);
  // Hand the returned `limit` to `parseDirectoryListOutput`: the command fetches one entry more,
  // and `hasMore` depends on both using the same number.
  return {
    path: folder,
    limit: count,
    command: `${openFolder(folder)}\n${filtered(...entriesBelow('-maxdepth 1', '%f', count))}`,
  };
}

function normalizeLimit(limit: unknown): number {
  // Fractions are cut, so 2.7 becomes 2. `null` counts as 0 and is raised to 1, whereas text that
  // is no number falls back to 100.
  const count = limit === undefined ? Number.NaN : Math.trunc(Number(limit));
  return Number.isFinite(count) ? Math.min(Math.max(count, 1), SSH_DIRECTORY_LIST_MAX_ENTRIES) : 100;
}

export function parseDirectoryListOutput(stdout: string, limit: number) {
  const entries = parseEntries(stdout, say('AGENT_LIST_UNREADABLE'), say('AGENT_LIST_ENTRY'));
  return firstOf(
    entries.map(({ type, ...entry }) => ({ ...entry, type: FILE_TYPES[type] })),
    limit,
  );
}
