/** What may be asked of the file tools, and what they take for granted: the same wherever the files are. */

import { isWholeName } from '../../../../common/byte_names';
import { isSha256 } from '../../../../common/digest';
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { CONTROL } from '../../../../local/checks';
import { holdsRedactionMark } from '../../policy/redaction';
import { validateEncoding } from '../../resources/file_input';
import { type Fields, invalidInput, requireInteger } from '../calls/request';

/** What an earlier preparation has resolved. It is compared, and never taken for what is there now. */
export const BOUND_FIELDS = [
  'targetRef',
  'cwd',
  'cwdIdentity',
  'path',
  'parentIdentity',
  'pathVersion',
  'backupVersion',
];

/** Files that are changed are read whole before and after it. */
export const MAX_WHOLE_BYTES = 64 * 1024;
const MAX_LISTING_OFFSET = 10_000;
const MAX_FILE_OFFSET = 2 ** 40;
const MAX_PATH_LENGTH = 32_767;

/** Refuses what is no path at all, and `refused` ones. */
export function requirePath(value: unknown, refused: RegExp): string {
  const isText = typeof value === 'string' && value !== '' && isWholeName(value);
  if (!isText || value.length > MAX_PATH_LENGTH || CONTROL.test(value) || refused.test(value))
    throw invalidInput();
  return value;
}

export const listRequest = {
  fields: ['offset', 'limit'],
  /** Some tell the names of secrets, but none what they hold. */
  takesSensitive: true,
  read: ({ offset, limit }: Fields) => ({
    offset: requireInteger(offset ?? 0, 0, MAX_LISTING_OFFSET),
    limit: requireInteger(limit ?? 200, 1, 500),
  }),
};

export const statRequest = { fields: [], takesSensitive: true, read: () => ({}) };

export const readRequest = {
  fields: ['offset', 'limit', 'encoding'],
  read: ({ offset, limit, encoding }: Fields) => ({
    offset: requireInteger(offset ?? 0, 0, MAX_FILE_OFFSET),
    limit: requireInteger(limit ?? 16_000, 1, 65_536),
    ...(encoding !== undefined && { encoding: validateEncoding(encoding) }),
  }),
};

export interface SearchRequest {
  query: string;
  mode: 'name' | 'content';
  limit: number;
  maxDepth: number;
}

export const searchRequest = {
  fields: ['query', 'mode', 'limit', 'maxDepth'],
  read({ query, mode = 'content', limit, maxDepth }: Fields): SearchRequest {
    const isQuery = typeof query === 'string' && query.isWellFormed() && /^[^\0\r\n]{1,256}$/.test(query);
    if (!isQuery || (mode !== 'name' && mode !== 'content')) throw invalidInput();
    if (mode === 'name' && /[*?]/.test(query)) throw new Refusal(say('AGENT_FIND_TEXT_INVALID'));
    return {
      query,
      mode,
      limit: requireInteger(limit ?? 100, 1, 200),
      maxDepth: requireInteger(maxDepth ?? 8, 1, 16),
    };
  },
};

/** Changes of one file go one after the other. */
const change = { isChange: true };

export const createRequest = {
  ...change,
  fields: ['content'],
  /** An empty file has none. */
  read: ({ content }: Fields): { content?: string } => (content ? { content: requireContent(content) } : {}),
};

export const writeRequest = {
  ...change,
  fields: ['content', 'operations', 'encoding', 'expectedSha256', 'expectedVersion'],
  read: (given: Fields) => ({
    content: requireContent(given.content),
    ...(given.encoding !== undefined && { encoding: validateEncoding(given.encoding) }),
    ...readExpected(given),
  }),
};

export const deleteRequest = {
  ...change,
  fields: ['mode', 'expectedSha256', 'expectedVersion'],
  read(given: Fields) {
    if (given.mode !== 'trash') throw invalidInput();
    return { mode: 'trash' as const, ...readExpected(given) };
  },
};

export const rollbackRequest = {
  ...change,
  fields: ['changeId'],
  read({ changeId }: Fields) {
    if (typeof changeId !== 'string' || !/^[0-9a-f]{48}$/.test(changeId)) throw invalidInput();
    return { changeId };
  },
};

function requireContent(content: unknown): string {
  const isText = typeof content === 'string' && content.isWellFormed() && !content.includes('\0');
  if (!isText || Buffer.byteLength(content) > MAX_WHOLE_BYTES) throw invalidInput();
  // What the model saw without its secrets would lose them for good.
  if (holdsRedactionMark(content)) throw invalidInput();
  return content;
}

/** A call that names the content alone means the file that has it now. */
function readExpected({ expectedSha256, expectedVersion }: Fields) {
  if (expectedSha256 === undefined)
    throw new Refusal(say('AGENT_ARGUMENTS_MISSING', { names: 'expectedSha256' }));
  if (!isSha256(expectedSha256)) throw invalidInput();
  if (expectedVersion === undefined) return { expectedSha256 };
  if (!isSha256(expectedVersion)) throw invalidInput();
  return { expectedSha256, expectedVersion };
}
