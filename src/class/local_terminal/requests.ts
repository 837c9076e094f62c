/** Checks what the page sends about its terminals. Anything that hasn't exactly the right form is refused. */

import { requireUuid } from '../../local/checks';
import { invalidRequest, requireFields, requireWholeNumber } from '../../local/requests';
import type { LocalTerminalDisconnectParams, LocalTerminalStartParams } from '../../types/local_terminal';
import { PACKET_LIMIT } from './output_packets';

/**
 * Both limits are inclusive. This one counts UTF-8 bytes and not characters, so a path made of
 * three-byte characters may have at most 10,922 of them.
 */
const MAX_DIRECTORY_BYTES = 32_768;
const MAX_DIMENSION = 1000;

export function parseStartParams(value: unknown): LocalTerminalStartParams {
  const request = requireFields(value, ['requestId', 'profileId', 'workingDirectory', 'rows', 'cols']);
  const { profileId, workingDirectory } = request;
  return {
    requestId: requireUuid(request.requestId),
    profileId: profileId === null ? null : requireUuid(profileId),
    workingDirectory: workingDirectory === null ? null : requireText(workingDirectory, MAX_DIRECTORY_BYTES),
    rows: requireDimension(request.rows),
    cols: requireDimension(request.cols),
  };
}

/** A width or height in character cells. */
export const requireDimension = (value: unknown) => requireWholeNumber(value, 1, MAX_DIMENSION);

/**
 * Empty input is refused as well, so a write to the shell carries at least one byte.
 */
export const requireInput = (value: unknown) => requireText(value, PACKET_LIMIT);

/**
 * The length is measured as UTF-8: '中' counts as 3 although its string length is 1.
 */
function requireText(value: unknown, maxBytes: number): string {
  if (typeof value !== 'string' || value === '' || Buffer.byteLength(value) > maxBytes)
    throw invalidRequest();
  return value;
}

/**
 * A session raises its counter before it sends, so its first event has the number 1 and 0 can't
 * name any event.
 */
export const requireSequence = (value: unknown) => requireWholeNumber(value, 1);

/**
 * The field discardOutput may be left out and then counts as false. If it is there, it must be a
 * boolean: even an explicit undefined is refused.
 */
export function parseDisconnect(value: unknown): Required<LocalTerminalDisconnectParams> {
  const discards = typeof value === 'object' && value !== null && Object.hasOwn(value, 'discardOutput');
  const { target, force } = discards
    ? requireFields(value, ['target', 'force', 'discardOutput'])
    : requireFields(value, ['target', 'force']);
  const discardOutput = discards ? Reflect.get(value, 'discardOutput') : false;
  if (typeof force !== 'boolean' || typeof discardOutput !== 'boolean') throw invalidRequest();
  return { target: parseTarget(target), force, discardOutput };
}

/**
 * A target names either a session or the request that started it. With both fields, the first
 * branch is taken, and its exact field list refuses the requestId.
 */
function parseTarget(value: unknown): LocalTerminalDisconnectParams['target'] {
  if (typeof value === 'object' && value !== null && Object.hasOwn(value, 'sessionId'))
    return { sessionId: requireUuid(requireFields(value, ['sessionId']).sessionId) };
  return { requestId: requireUuid(requireFields(value, ['requestId']).requestId) };
}
