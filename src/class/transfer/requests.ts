/** The rules for every value that comes to the file transfers from outside. */

import { TransferError } from '../../common/transfer_error';
import { isPlainRecord } from '../../rules/records';
import type { TransferIdentity } from './types';

const MAX_PATH_LENGTH = 8192;
const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;

export function transferRecord(input: unknown): Record<string, unknown> {
  if (!isPlainRecord(input)) throw invalid();
  return input;
}

/**
 * Fails for anything but a text that isn't empty, fits into one line and has at most `maximum` characters, which are
 * enough for a path.
 */
export function transferText(input: unknown, maximum = MAX_PATH_LENGTH): string {
  if (typeof input !== 'string' || input === '' || input.length > maximum) throw invalid();
  if (CONTROL_CHARACTER.test(input)) throw invalid();
  return input;
}

export function transferUuid(input: unknown): string {
  if (typeof input !== 'string' || !UUID.test(input)) throw invalid();
  return input;
}

/** Fails for anything but a whole number that JSON carries exactly. */
export function transferCount(input: unknown, minimum = 0): number {
  if (typeof input !== 'number' || !Number.isSafeInteger(input) || input < minimum) throw invalid();
  return input;
}

/** Takes the three members from any record that has them, such as a whole task. */
export function parseTransferIdentity(input: unknown): TransferIdentity {
  const { sourceId, taskId, attempt } = transferRecord(input);
  return {
    sourceId: transferUuid(sourceId),
    taskId: transferUuid(taskId),
    attempt: transferCount(attempt, 1),
  };
}

const invalid = () => new TransferError('SFTP_TRANSFER_INVALID');
