/**
 * The arguments of the file tools and their limits, which are the same on this machine and in a distribution.
 */

import { isWholeName } from '../../../../common/byte_names';
import { isSha256 } from '../../../../common/digest';
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { MAX_CHANGED_BYTES } from '../../../../local/changed_file_limit';
import { CONTROL } from '../../../../local/checks';
import { holdsRedactionMark } from '../../policy/redaction';
import { validateEncoding } from '../../resources/file_input';
import { type Fields, invalidInput, requireInteger } from '../calls/request';

/**
 * Fields that an earlier preparation has resolved. They are compared with what is there now, never trusted.
 */
export const BOUND_FIELDS = [
  'targetRef',
  'cwd',
  'cwdIdentity',
  'path',
  'parentIdentity',
  'pathVersion',
  'backupVersion',
];

const MAX_LISTING_OFFSET = 10_000;
const MAX_FILE_OFFSET = 2 ** 40;
const MAX_PATH_LENGTH = 32_767;

/** Refuses a value that is no path, and one that `refused` matches. */
export function requirePath(value: unknown, refused: RegExp): string {
  const isText = typeof value === 'string' && value !== '' && isWholeName(value);
  if (!isText || value.length > MAX_PATH_LENGTH || CONTROL.test(value) || refused.test(value))
    throw invalidInput();
  return value;
}

export const listRequest = {
  fields: ['offset', 'limit'],
  /** A listing tells the names of files with secrets, never their content. */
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

/** Marks a tool that changes its file: other changes of the same file are refused meanwhile. */
const change = { isChange: true };

export const createRequest = {
  ...change,
  fields: ['content'],
  /** Without `content`, the new file is empty. */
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
  if (!isText || Buffer.byteLength(content) > MAX_CHANGED_BYTES) throw invalidInput();
  // The model saw this text with marks in place of its secrets. Writing the marks would lose the secrets for
  // good.
  if (holdsRedactionMark(content)) throw invalidInput();
  return content;
}

/** Without `expectedVersion`, the call means whichever file has the expected content now. */
function readExpected({ expectedSha256, expectedVersion }: Fields) {
  if (expectedSha256 === undefined)
    throw new Refusal(say('AGENT_ARGUMENTS_MISSING', { names: 'expectedSha256' }));
  if (!isSha256(expectedSha256)) throw invalidInput();
  if (expectedVersion === undefined) return { expectedSha256 };
  if (!isSha256(expectedVersion)) throw invalidInput();
  return { expectedSha256, expectedVersion };
}
