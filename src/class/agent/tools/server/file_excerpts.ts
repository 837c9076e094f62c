/** Tools that read parts of a server's text files: the lines that hold a text, and the last ones. */

import { posix } from 'node:path';
import { textOfBytes, textOfPath } from '../../../../common/byte_names';
import { Refusal } from '../../../../common/errors';
import { olderForms } from '../../../../common/older_text';
import { say } from '../../../../common/say';
import { shellWord } from '../../../server/shell_word';
import { isOwnPath } from '../../policy/own_folders';
import { firstLineOf, HEADING_LENGTH, redactFoundLine, redactPage } from '../../policy/redaction';
import { isSensitiveFilePath } from '../../policy/sensitive_paths';
import { boundedCount } from '../../records/bounded_count';
import { decodeLines } from '../../resources/file_text';
import {
  isPacked,
  LOG_NAMES,
  MAX_SEARCHED_MIB,
  MAX_TOLD_PATHS,
  PACKED_LOG_NAMES,
  PACKED_NAMES,
  patternHint,
  tellNotSearched,
} from '../../resources/searched_files';
import { schemaOf } from '../schema';
import type { AgentToolContext } from '../tool';
import { convertedInteger, validateFilePath } from './arguments';
import { CONTENT_READER, SSH_FILE_READ_MAX_BYTES } from './file_read';
import { LINKED_PLACES } from './linked_places';
import { aboutPath, openRegularFile, payloadOf, printed, REAL_PATH, REQUIRE_READABLE } from './server_file';
import {
  answerOf,
  executeAgentCommand,
  linesWithin,
  lookOnServer,
  lookOrRefuse,
  serverTool,
} from './server_tool';

const SSH_FILE_LINES_MAX = 500;
const DEFAULT_LINES = 100;
export const SSH_FILE_SEARCH_MAX_MATCHES = 100;
export const MAX_QUERY_CHARS = 512;
/** In this time a disk can give hundreds of megabytes. */
const SEARCH_MS = 60_000;

export const fileSearchTool = serverTool({
  ...CONTENT_READER,
  timeoutMs: SEARCH_MS + 5000,
  definition: {
    name: 'file_search',
    description:
      '在一个文本文件，或一个文件夹下的所有文本文件中，搜索固定字符串（区分大小写），返回行号和整行；notSearched 列出未搜索的位置，例如链接指向的',
    parameters: schemaOf(
      {
        path: { type: 'string', description: '文件或文件夹的绝对路径' },
        query: { type: 'string', minLength: 1, maxLength: MAX_QUERY_CHARS },
        maxMatches: { type: 'integer', minimum: 1, maximum: SSH_FILE_SEARCH_MAX_MATCHES },
      },
      ['path', 'query'],
    ),
  },
  capability: 'file.search',
  async look(context, { path, query, maxMatches }) {
    await lookOrRefuse(context, openSearched(buildFileSearchCommand(path, query, maxMatches).path));
    return undefined;
  },
  async execute(context, { path, query, maxMatches }) {
    const { command, ...asked } = buildFileSearchCommand(path, query, maxMatches);
    const execution = await executeAgentCommand(context, command, { timeoutMs: SEARCH_MS });
    const isFolder = execution.stdout.startsWith(FOLDER_MARK);
    const headings = isFolder ? await readHeadings(context, execution.stdout) : undefined;
    const read = (stdout: string) => {
      const found = headings ? readFolder(stdout, asked, headings) : readFile(stdout, asked);
      const isInVain = found.content === '' && isPacked(posix.basename(asked.path));
      return {
        ...asked,
        ...found,
        ...patternHint(asked.query, found.content !== ''),
        ...(!isFolder && isInVain && tellNotSearched([asked.path])),
      };
    };
    return answerOf(execution, read, { partWillDo: isFolder });
  },
});

interface AskedLines {
  query: string;
  maxMatches: number;
}

/** `headings` has the first lines of files by their paths; in a single file, the path is empty. */
function readMatches(
  stdout: string,
  { query, maxMatches }: AskedLines,
  headings: ReadonlyMap<string, string>,
) {
  const hasPaths = !headings.has('');
  const found = parseBase64Payload(stdout, 'matches_base64', { query, hasPaths });
  const shown = found.content.split(/(?<=\n)/).flatMap((line) => {
    if (hasPaths && isClosed(line)) return [];
    const [place = '', path = ''] = (hasPaths ? PLACE : /^\d+:/).exec(line) ?? [];
    const part = redactFoundLine(line.slice(place.length), query, { heading: headings.get(path) ?? '' });
    return part ? place + part.text : [];
  });
  const { text, hasMore } = linesWithin(shown.join(''), { most: maxMatches });
  const truncated = found.truncated && shown.length > 0;
  return { content: text, truncated, hasMore: hasMore || truncated };
}

function readFile(stdout: string, asked: AskedLines) {
  const [heading = '', matches = ''] = stdout.split(/(?<=\n)/);
  return readMatches(matches, asked, new Map([['', readHeading(heading)]]));
}

const PLACE = /^(\/.*?):\d+:/;
/** A row of a table has no blanks between its cells. */
const ROW = /:\d+:(?:.*?([,;\t])[^\s,;][^,;\t]*\1\S|[^\s,;]+[,;\t][^\s,;]+\r?$)/;

/** Reads the first lines of those files in which a search below a folder has found what may be rows of a table. */
async function readHeadings(context: AgentToolContext, stdout: string): Promise<Map<string, string>> {
  const [, matches = ''] = stdout.slice(FOLDER_MARK.length).split(/(?<=\n)/);
  // A search that has failed says why in another place.
  if (!matches) return new Map();
  const { content } = parseBase64Payload(matches, 'matches_base64', { hasPaths: true });
  const rows = content.split('\n').filter((line) => ROW.test(line) && !isClosed(line));
  const paths = [...new Set(rows.map((line) => PLACE.exec(line)?.[1] ?? ''))];
  if (paths.length === 0) return new Map();
  const script = `for path in ${paths.map(shellWord).join(' ')}; do
head -c ${HEADING_LENGTH} "$path" 2>/dev/null | base64 | tr -d '\\n'
echo
done`;
  const { stdout: printed } = await lookOnServer(context, script);
  const lines = printed.split('\n').map((line) => Buffer.from(line, 'base64').toString());
  return new Map(paths.map((path, at) => [path, firstLineOf(lines[at] ?? '')]));
}

/** Prints the beginning of the opened file, whose first line may say what the columns of all others hold. */
const HEADING = printed('heading_base64', `head -c ${HEADING_LENGTH} /proc/self/fd/0`);
const readHeading = (line: string) => firstLineOf(payloadOf(line, 'heading_base64').toString());

function readFolder(stdout: string, asked: AskedLines, headings: ReadonlyMap<string, string>) {
  const [missed = '', matches = ''] = stdout.slice(FOLDER_MARK.length).split(/(?<=\n)/);
  const paths = textOfPath(payloadOf(missed, 'missed_base64')).split('\n').filter(Boolean);
  return {
    ...readMatches(matches, asked, headings),
    // Whether there are any would tell that a secret holds the words.
    omitted: say('AGENT_SECRETS_NOT_SEARCHED'),
    ...tellNotSearched(paths.filter((path) => !isOwnPath(path))),
  };
}

/** Opens a file, or makes sure that a folder can be searched. Then `$isFolder` is set. */
const openSearched = (path: string) => `${aboutPath(path)}
if [ -d "$path" ]; then isFolder=yes
${REAL_PATH}
${REQUIRE_READABLE}
else isFolder=
${openRegularFile(path)}
fi`;

export function buildFileSearchCommand(path: unknown, query: unknown, maxMatches?: unknown) {
  const file = validateFilePath(path);
  if (typeof query !== 'string' || !query || query.length > MAX_QUERY_CHARS || /[\0\r\n]/.test(query))
    throw new Refusal(say('AGENT_TEXT_QUERY_INVALID'));
  const count = convertedInteger(maxMatches, 50, 1, SSH_FILE_SEARCH_MAX_MATCHES, 'maxMatches');
  // `grep` ends with 1 if it has found nothing, which is no failure.
  const search = `grep -a -n -F -m ${count + 1} ${wanted(query)}
code=$?
[ $code = 1 ] || exit $code`;
  const command = `${openSearched(file)}
if [ "$isFolder" ]; then
printf '${FOLDER_MARK}'
${printed('missed_base64', NOT_SEARCHED, `head -n ${MAX_TOLD_PATHS + 1}`)}
${printed('matches_base64', searchBelow(query), `head -n ${count + 1} | ${keepFirst}`)}
exit
fi
${HEADING}
${printed('matches_base64', search, keepFirst)}`;
  return { path: file, query, maxMatches: count, command };
}

/** The patterns for `grep`: the text as it is, and as files in older encodings hold it. */
function wanted(query: string): string {
  const older = olderForms(query).map(({ bytes }) => textOfBytes(bytes));
  return [query, ...older].map((text) => `-e ${shellWord(text)}`).join(' ');
}

const FOLDER_MARK = 'folder ';

const named = (names: readonly string[]) =>
  `\\( ${names.map((name) => `-iname ${shellWord(name)}`).join(' -o ')} \\)`;
const IS_SEARCHED = `-type f -size -${MAX_SEARCHED_MIB * 1024}k`;

/** Searches all files below `$path`. Ends with 1 if something couldn't be read. */
function searchBelow(query: string): string {
  const search = (tests: string, options: string) =>
    `find "$path" -xdev ${IS_SEARCHED} ! ${named(PACKED_NAMES)} ${tests} -exec grep ${options} -H -n -F ${wanted(query)} {} +`;
  return `text=
grep -qI x </dev/null 2>/dev/null; [ $? = 2 ] || text=-I
{ closed=$({ { ${search(named(LOG_NAMES), '-a')}
${search(`! ${named(LOG_NAMES)}`, '$text')}; } >&3
} 2>&1 | grep -c 'ermission denied'); } 3>&1
[ "$closed" = 0 ]`;
}

/** File systems that hold no files of people, or show files that lie elsewhere. */
const NO_FILES = 'proc | sysfs | devpts | cgroup* | *debugfs | tracefs | securityfs | squashfs | overlay*';

/**
 * Lists what a search below `$path` leaves out: other disks, long files, packed files, of which the logs come
 * first, and what links lead to.
 */
const NOT_SEARCHED = `{ own=$(stat -c %d "$path")
find "$path" -xdev -type d -exec stat -c '%d %n' {} + | grep '^[0-9]* /' | grep -v "^$own " | cut -d ' ' -f 2- |
while IFS= read -r folder; do
case $(stat -f -c %T "$folder") in ${NO_FILES}) ;; *) printf '%s\\n' "$folder" ;; esac
done
find "$path" -xdev -type f \\( ! \\( ${IS_SEARCHED} \\) ! ${named(PACKED_NAMES)} -o ${named(PACKED_LOG_NAMES)} \\)
find "$path" -xdev -type f ${named(PACKED_NAMES)} ! ${named(PACKED_LOG_NAMES)}
${LINKED_PLACES}
} 2>/dev/null
:`;

/**
 * Whether a found line is from a file that may hold secrets, or that belongs to this program. The model must ask for
 * each of them by its path.
 */
const isClosed = (line: string): boolean =>
  pathsIn(line).some((path) => isSensitiveFilePath(path) || isOwnPath(path));

/** All paths that a found line may begin with: a file name can hold what looks like a line number. */
const pathsIn = (line: string): string[] =>
  [...line.matchAll(/:\d+:/g)].map(({ index }) => line.slice(0, index));

export const fileTailTool = serverTool({
  ...CONTENT_READER,
  definition: {
    name: 'file_tail',
    description: '读取一个文本文件的最后几行，例如日志',
    parameters: schemaOf(
      {
        path: { type: 'string', description: '日志文件的绝对路径' },
        lines: {
          type: 'integer',
          minimum: 1,
          maximum: SSH_FILE_LINES_MAX,
          description: '读取末尾行数，默认 100',
        },
      },
      ['path'],
    ),
  },
  capability: 'file.read',
  async look(context, { path }) {
    await lookOrRefuse(context, openRegularFile(validateFilePath(path)));
    return undefined;
  },
  async execute(context, args) {
    const lines = boundedCount(args.lines, DEFAULT_LINES, SSH_FILE_LINES_MAX);
    const path = validateFilePath(args.path);
    const script = `${openRegularFile(path)}
${HEADING}
${printed('content_base64', `tail -n ${lines}`, keepLast)}`;
    const execution = await executeAgentCommand(context, script, { timeoutMs: 15_000 });
    return answerOf(execution, (stdout) => {
      const [heading = '', end = ''] = stdout.split(/(?<=\n)/);
      const { content, truncated } = parseBase64Payload(end, 'content_base64', { isEnd: true });
      return { path, lines, content: redactPage(readHeading(heading), content), truncated };
    });
  },
});

/** No tool uses this command so far. */
export function buildFileHeadCommand(path: unknown, lines?: unknown) {
  const file = validateFilePath(path);
  const count = convertedInteger(lines, DEFAULT_LINES, 1, SSH_FILE_LINES_MAX, 'lines');
  const command = `${openRegularFile(file)}
${printed('content_base64', `head -n ${count}`, keepFirst)}`;
  return { path: file, lines: count, command };
}

/** A log that was emptied while a program writes to it begins with many NULs. Only the first is kept. */
const ONE_NUL = "tr -s '\\000'";
/** One byte more than the limit tells that the text goes on. */
const keepFirst = `${ONE_NUL} | head -c ${SSH_FILE_READ_MAX_BYTES + 1}`;
const keepLast = `${ONE_NUL} | tail -c ${SSH_FILE_READ_MAX_BYTES + 1}`;

/**
 * Reads the text that `printed` gives, which may be cut at its end or its beginning, but never within a
 * character.
 */
export function parseBase64Payload(
  stdout: string,
  label: string,
  { isEnd = false, query = '', hasPaths = false } = {},
) {
  const bytes = payloadOf(stdout, label);
  if (bytes.length > SSH_FILE_READ_MAX_BYTES + 1) throw new Refusal(say('AGENT_TEXT_OVER_LIMIT_OR_DAMAGED'));
  const truncated = bytes.length > SSH_FILE_READ_MAX_BYTES;
  if (!isEnd)
    return { content: decodeLines(bytes.subarray(0, SSH_FILE_READ_MAX_BYTES), query, hasPaths), truncated };
  const start = truncated ? bytes.findIndex((byte, at) => at > 0 && (byte & 0xc0) !== 0x80) : 0;
  return { content: decodeLines(bytes.subarray(start)), truncated };
}
