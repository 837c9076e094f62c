/** Changes a text in a few places, so that the model needn't write all of it again. */

import { Refusal } from '../../../common/errors';
import { say, sayNames } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';

export const PATCH_LIMITS = { operations: 20, fileBytes: 1024 * 1024, textChars: 32_768, count: 1000 };

interface PatchOperation {
  find: string;
  replace: string;
  expectedCount: number;
}

export function normalizePatchOperations(value: unknown): PatchOperation[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > PATCH_LIMITS.operations)
    throw new Refusal(say('AGENT_PATCH_INVALID'));
  return value.map((operation, at) => {
    const name = `operations[${at}]`;
    if (!isPlainRecord(operation)) throw new Refusal(say('AGENT_PATCH_PART_INVALID', { name }));
    const { find, replace, expectedCount = 1 } = operation;
    if (!isText(find) || find === '') throw new Refusal(say('AGENT_PATCH_FIND_INVALID', { name }));
    if (!isText(replace)) throw new Refusal(say('AGENT_PATCH_REPLACE_INVALID', { name }));
    if (!isCount(expectedCount)) throw new Refusal(say('AGENT_PATCH_COUNT_INVALID', { name }));
    return { find, replace, expectedCount };
  });
}

const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= PATCH_LIMITS.textChars && !value.includes('\0');

const isCount = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= PATCH_LIMITS.count;

const MAX_TOLD_LINES = 20;

/**
 * The error for a text that was found too often or not at all. It names the lines, so that the next attempt
 * can tell one place from the other.
 */
function tellMatches(subject: string, find: string, parts: readonly string[], expected: number): string {
  if (parts.length === 1) return say('AGENT_TEXT_NOT_FOUND', { subject });
  const lines: number[] = [];
  let line = 1;
  for (const part of parts.slice(0, Math.min(parts.length - 1, MAX_TOLD_LINES))) {
    line += part.split('\n').length - 1;
    lines.push(line);
    line += find.split('\n').length - 1;
  }
  const places = `${sayNames([...new Set(lines)].map(String))}${parts.length - 1 > MAX_TOLD_LINES ? ' …' : ''}`;
  return say('AGENT_TEXT_FOUND_OFTEN', { subject, count: parts.length - 1, places, expected });
}

type NameOperation = (operation: PatchOperation, at: number) => string;

const byItsText: NameOperation = ({ find }) =>
  JSON.stringify(find.length > 80 ? `${find.slice(0, 80)}…` : find);

const withWindowsEnds = (text: string) => text.replace(/\r?\n/g, '\r\n');

/**
 * Models write line ends as Linux has them, and the file keeps its own. Only an operation that names the line
 * ends of the file changes them.
 */
function inOwnEnds(content: string, { find, replace }: PatchOperation): [find: string, replace: string] {
  const isOfWindows = content.includes('\r\n') && !/(?<!\r)\n/.test(content);
  const isMeant = find.includes('\r') || (!isOfWindows && content.includes(find));
  return isMeant ? [find, replace] : [withWindowsEnds(find), withWindowsEnds(replace)];
}

/**
 * Each operation works on the text that those before it have made. In errors, `nameOf` gives the name of the
 * one that doesn't fit.
 */
export function applyTextPatch(
  text: string,
  operations: readonly PatchOperation[],
  nameOf: NameOperation = byItsText,
) {
  let content = text;
  const applied = operations.map((operation, at) => {
    const { expectedCount } = operation;
    const [find, replace] = inOwnEnds(content, operation);
    const parts = content.split(find);
    const actualCount = parts.length - 1;
    if (actualCount !== expectedCount)
      throw new Refusal(tellMatches(nameOf(operation, at), find, parts, expectedCount));
    content = parts.join(replace);
    return { find: operation.find, expectedCount, actualCount };
  });
  if (content === text) throw new Refusal(say('AGENT_PATCH_NO_CHANGE'));
  if (Buffer.byteLength(content) > PATCH_LIMITS.fileBytes)
    throw new Refusal(say('AGENT_PATCH_TOO_LARGE', { max: PATCH_LIMITS.fileBytes }));
  return { content, applied };
}
