/*
 * Finds entries below a folder by a part of their names and tells which folders it didn't enter.
 * `buildDirectorySearchCommand` checks the arguments and builds one script that prints two Base64
 * payloads: first the folders left out, then the entries. `execute` splits them in that order and
 * has `parseDirectorySearchOutput` turn the second into a list of limited length. Names pass
 * through `textOfPath`, so that those in older encodings can be given back as paths.
 */
import { textOfBytes, textOfPath } from '../../../../common/byte_names';
import { Refusal } from '../../../../common/errors';
import { olderForms } from '../../../../common/older_text';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { isOwnPath, ownFolders } from '../../policy/own_folders';
import { MAX_TOLD_PATHS, tellNotSearched } from '../../resources/searched_files';
import { schemaOf } from '../schema';
import { convertedInteger, validateFilePath } from './arguments';
import { entriesBelow, firstFields, firstOf, openFolder, parseEntries } from './directory_entries';
import { linkedFolders } from './linked_places';
import { payloadOf, printed } from './server_file';
import { answerOf, executeAgentCommand, serverTool } from './server_tool';

const SSH_DIRECTORY_SEARCH_MAX_DEPTH = 10;
const SSH_DIRECTORY_SEARCH_MAX_ENTRIES = 200;
const MAX_QUERY_CHARS = 256;
/** Room for the largest number of entries with the longest paths, as Base64. */
const MAX_OUTPUT_CHARS = 1.5 * 1024 * 1024;

export const fileFindTool = serverTool({
  definition: {
    name: 'file_find',
    description:
      '在目录下按名称片段进行有深度和数量限制的查找，不读取文件内容；notSearched 列出未进入的目录：过深的，以及链接指向别处的。',
    parameters: schemaOf(
      {
        path: { type: 'string' },
        query: { type: 'string', maxLength: MAX_QUERY_CHARS },
        maxDepth: { type: 'integer', minimum: 1, maximum: SSH_DIRECTORY_SEARCH_MAX_DEPTH },
        limit: { type: 'integer', minimum: 1, maximum: SSH_DIRECTORY_SEARCH_MAX_ENTRIES },
      },
      ['path'],
    ),
  },
  paths: { path: 'look' },
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 20_000,
  capability: 'file.search',
  async execute(context, { path, query, maxDepth, limit }) {
    const { command, ...asked } = buildDirectorySearchCommand(path, query, maxDepth, limit);
    const limits = { timeoutMs: 15_000, maxOutputChars: MAX_OUTPUT_CHARS };
    const execution = await executeAgentCommand(context, command, limits);
    const read = (stdout: string) => {
      // Relies on each payload being a single line, with the folders first as the command prints
      // them.
      const [below = '', found = ''] = stdout.split(/(?<=\n)/);
      const entries = textOfPath(payloadOf(found, 'entries_base64'));
      // The paths are parted by NULs because a name may hold a line break. The filter drops the
      // empty piece after the last one.
      const deeper = textOfPath(payloadOf(below, 'deeper_base64')).split('\0').filter(Boolean);
      const notSearched = tellNotSearched(deeper.filter((folder) => !isOwnPath(folder)));
      return { ...asked, ...parseDirectorySearchOutput(entries, asked.limit), ...notSearched };
    };
    // `find` reports a failure as soon as one folder is closed to it, but the entries it did find
    // are still worth returning.
    return answerOf(execution, read, { partWillDo: true });
  },
});

export function buildDirectorySearchCommand(
  path: unknown,
  query?: unknown,
  maxDepth?: unknown,
  limit?: unknown,
) {
  const folder = validateFilePath(path);
  // A query that is missing or no string counts as empty, and then every name matches.
  const fragment = typeof query === 'string' ? query : '';
  // Wildcards are refused, while a backslash is allowed and escaped by `literal`.
  if (fragment.length > MAX_QUERY_CHARS || /[\0\r\n*?[\]]/.test(fragment))
    throw new Refusal(say('AGENT_FIND_TEXT_INVALID'));
  const depth = convertedInteger(maxDepth, 3, 1, SSH_DIRECTORY_SEARCH_MAX_DEPTH, 'maxDepth');
  const count = convertedInteger(limit, 100, 1, SSH_DIRECTORY_SEARCH_MAX_ENTRIES, 'limit');
  // In older encodings, the same letters of a file name have other bytes.
  const forms = [fragment, ...olderForms(fragment).map(({ bytes }) => textOfBytes(bytes))];
  // The brackets hold the forms together: `-o` binds weaker than the tests around it, which would
  // otherwise apply to just one form.
  const names =
    fragment && `\\( ${forms.map((form) => `-iname ${shellWord(`*${literal(form)}*`)}`).join(' -o ')} \\)`;
  // The folders of this program are left out, as the host may be this very machine.
  const own = ownFolders().map((hidden) => `-ipath ${shellWord(literal(hidden))} -prune -o`);
  // The hidden folders must stand before the names. `-prune -o` ends the matter for them, and what
  // follows `-o` is tried on the other entries.
  const [found, first] = entriesBelow(`-maxdepth ${depth} ${own.join(' ')} ${names}`, '%P', count);
  // With a depth of 3, folders exactly three levels down are listed but not entered, so those that
  // aren't empty are told. The closing `:` keeps a failure here from counting as one of the
  // search.
  const deeper = `{ find -H "$path" -mindepth ${depth} -maxdepth ${depth} -type d ! -empty -print0
${linkedFolders(`-mindepth 1 -maxdepth ${depth}`)}
} 2>/dev/null; :`;
  // One path more than will be told shows that there are others.
  const command = `${openFolder(folder)}
${printed('deeper_base64', deeper, firstFields(MAX_TOLD_PATHS + 1))}
${printed('entries_base64', found, first)}`;
  return { path: folder, query: fragment, maxDepth: depth, limit: count, command };
}

/** `find` would take these characters for a pattern. */
const literal = (name: string) => name.replace(/[\\*?[\]]/g, '\\$&');

/**
 * The name that `%P` prints is a path below the searched folder, such as "a/b/c", hence the new
 * key.
 */
export function parseDirectorySearchOutput(stdout: string, limit: number) {
  const entries = parseEntries(stdout, say('AGENT_FIND_UNREADABLE'), say('AGENT_FIND_ENTRY')).map(
    ({ name: relativePath, ...entry }) => ({ relativePath, ...entry }),
  );
  return firstOf(entries, limit);
}
