import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { ownFolders } from '../../policy/own_folders';
import { schemaOf } from '../schema';
import { convertedInteger, validateFilePath } from './arguments';
import { firstOf, listScript, parseEntries } from './directory_entries';
import { answerOf, executeAgentCommand, serverTool } from './server_tool';

const SSH_DIRECTORY_SEARCH_MAX_DEPTH = 10;
const SSH_DIRECTORY_SEARCH_MAX_ENTRIES = 200;
const MAX_QUERY_CHARS = 256;
/** More than so many entries with the longest paths that there are. */
const MAX_OUTPUT_CHARS = 1024 * 1024;

export const fileFindTool = serverTool({
  definition: {
    name: 'file_find',
    description: '在目录下按名称片段进行有深度和数量限制的查找，不读取文件内容。',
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
    const read = (stdout: string) => ({ ...asked, ...parseDirectorySearchOutput(stdout, asked.limit) });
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
  const fragment = typeof query === 'string' ? query : '';
  if (fragment.length > MAX_QUERY_CHARS || /[\0\r\n*?[\]]/.test(fragment))
    throw new Refusal(say('AGENT_FIND_TEXT_INVALID'));
  const depth = convertedInteger(maxDepth, 3, 1, SSH_DIRECTORY_SEARCH_MAX_DEPTH, 'maxDepth');
  const count = convertedInteger(limit, 100, 1, SSH_DIRECTORY_SEARCH_MAX_ENTRIES, 'limit');
  // To find, a backslash is no letter of a name but a sign before one.
  const names = fragment && `-iname ${shellWord(`*${fragment.replaceAll('\\', '\\\\')}*`)}`;
  // This program's own files, on a host that leads back to this machine.
  const own = ownFolders().map(
    (hidden) => `-ipath ${shellWord(hidden.replace(/[\\*?[\]]/g, '\\$&'))} -prune -o`,
  );
  const command = listScript(folder, `-maxdepth ${depth} ${own.join(' ')} ${names}`, '%P', count);
  return { path: folder, query: fragment, maxDepth: depth, limit: count, command };
}

export function parseDirectorySearchOutput(stdout: string, limit: number) {
  const entries = parseEntries(stdout, say('AGENT_FIND_UNREADABLE'), say('AGENT_FIND_ENTRY')).map(
    ({ name: relativePath, ...entry }) => ({ relativePath, ...entry }),
  );
  return firstOf(entries, limit);
}
