/** Scripts that list the entries of a server's folders without opening any file. */
import { Refusal } from '../../../../common/errors';
import { aboutPath, REQUIRE_READABLE } from './server_file';
import { giveUp } from './server_script';

export const openFolder = (path: string) => `${aboutPath(path)}
[ ! -f "$path" ] || ${giveUp(65, 'AGENT_IS_A_FILE')}
[ -d "$path" ] || ${giveUp(66, 'AGENT_FOLDER_MISSING')}
${REQUIRE_READABLE}
find / -maxdepth 0 -printf '' 2>/dev/null || ${giveUp(69, 'AGENT_FIND_TOO_OLD')}`;

/**
 * A filter that keeps the first fields of a long list. Each field ends with a NUL, since names may hold line
 * feeds, so both are swapped around `head`.
 */
export const firstFields = (count: number) =>
  `tr '\\0\\n' '\\n\\0' | head -n ${count} | tr '\\n\\0' '\\0\\n'`;

/** A command that prints what is below the opened folder, and the filter for it. */
export const entriesBelow = (tests: string, name: string, limit: number) =>
  [
    `find -H "$path" -mindepth 1 ${tests} -printf '%y\\0%s\\0%T@\\0${name}\\0'`,
    firstFields((limit + 1) * FIELDS),
  ] as const;

const FIELDS = 4;
export const FILE_TYPES = {
  b: 'block_device',
  c: 'character_device',
  d: 'directory',
  f: 'file',
  l: 'symbolic_link',
  p: 'fifo',
  s: 'socket',
};
type FileType = keyof typeof FILE_TYPES;

interface FoundEntry {
  name: string;
  type: FileType;
  sizeBytes: number;
  mtimeEpochSeconds: number;
}

export function parseEntries(stdout: string, unreadable: string, wrongEntry: string): FoundEntry[] {
  const fields = stdout.split('\0');
  if (fields.at(-1) === '') fields.pop();
  if (fields.length % FIELDS !== 0) throw new Refusal(unreadable);
  return Array.from({ length: fields.length / FIELDS }, (_, at) => {
    const [type = '', size = '', mtime = '', name = ''] = fields.slice(at * FIELDS, (at + 1) * FIELDS);
    const sizeBytes = Number(size || Number.NaN);
    const mtimeEpochSeconds = Number(mtime || Number.NaN);
    const isEntry = isFileType(type) && name && Number.isSafeInteger(sizeBytes) && sizeBytes >= 0;
    if (!isEntry || !Number.isFinite(mtimeEpochSeconds)) throw new Refusal(wrongEntry);
    return { name, type, sizeBytes, mtimeEpochSeconds };
  });
}

const isFileType = (letter: string): letter is FileType => Object.hasOwn(FILE_TYPES, letter);

export const firstOf = <Entry>(entries: Entry[], limit: number) => ({
  entries: entries.slice(0, limit),
  hasMore: entries.length > limit,
});
