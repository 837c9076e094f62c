/** Checks that tools for files make of their arguments before they ask a server for anything. */

import { Refusal } from '../../../common/errors';
import { OLDER_TEXT_ENCODINGS } from '../../../common/older_text';
import { say, sayNames } from '../../../common/say';
import type { AgentResourceKind, AgentResourceRef } from '../../../types/agent_resource';
import type { TextEncoding } from '../../../types/text_encoding';
import { agentResourceRefKey } from '../policy/resource_refs';

const RESOURCE_PATH_MAX_CHARS = 4096;
/** A result with so much text is still shown to the model whole. */
export const RESOURCE_READ_MAX_BYTES = 16_000;
export const RESOURCE_WRITE_MAX_BYTES = 64 * 1024;
export const RESOURCE_TRANSFER_MAX_BYTES = 8 * 1024 * 1024;
const MAX_OFFSET = 2 ** 40;

/** Accepts only one spelling of a path, so that the approved path is the one that is touched. */
export function validateResourcePath(value: unknown, field = 'path'): string {
  const isAbsolute = typeof value === 'string' && value.startsWith('/');
  if (!isAbsolute || value.length > RESOURCE_PATH_MAX_CHARS || /[\0\r\n]/.test(value))
    throw new Refusal(say('AGENT_PATH_NOT_ABSOLUTE', { field }));
  const [, ...names] = value.split('/');
  if (value !== '/' && names.includes('')) throw new Refusal(say('AGENT_PATH_MALFORMED', { field }));
  if (names.includes('.') || names.includes('..')) throw new Refusal(say('AGENT_PATH_RELATIVE', { field }));
  return value;
}

export function boundedResourceRead(value: unknown, fallback = RESOURCE_READ_MAX_BYTES): number {
  if (value === undefined) return fallback;
  if (!isWithin(value, 1, RESOURCE_READ_MAX_BYTES))
    throw new Refusal(say('AGENT_LIMIT_WRONG', { max: RESOURCE_READ_MAX_BYTES }));
  return value;
}

/** The parameter by which the model names the encoding of a text that it reads. */
export const READ_IN = {
  type: 'string',
  enum: OLDER_TEXT_ENCODINGS,
  description: '仅在内容显示为乱码时指定文件的编码',
};

export function validateEncoding(value: unknown): TextEncoding | undefined {
  if (value === undefined) return undefined;
  const encoding = OLDER_TEXT_ENCODINGS.find((known) => known === value);
  if (!encoding) throw new Refusal(say('AGENT_ENCODING_WRONG', { names: sayNames(OLDER_TEXT_ENCODINGS) }));
  return encoding;
}

export function boundedResourceOffset(value: unknown = 0): number {
  if (!isWithin(value, 0, MAX_OFFSET)) throw new Refusal(say('AGENT_OFFSET_WRONG'));
  return value;
}

const isWithin = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max;

export function validateResourceContent(value: unknown): { content: string; bytes: number } {
  if (typeof value !== 'string') throw new Refusal(say('AGENT_CONTENT_NO_TEXT'));
  const bytes = Buffer.byteLength(value);
  if (bytes > RESOURCE_WRITE_MAX_BYTES)
    throw new Refusal(say('AGENT_CONTENT_TOO_LONG', { max: RESOURCE_WRITE_MAX_BYTES }));
  if (value.includes('\0')) throw new Refusal(say('AGENT_CONTENT_WITH_NUL'));
  return { content: value, bytes };
}

export function validateOverwrite(value: unknown = false): boolean {
  if (typeof value !== 'boolean') throw new Refusal(say('AGENT_OVERWRITE_WRONG'));
  return value;
}

/** A number counts as it is written: 644 is "0644". */
export function validatePosixMode(value: unknown): { text: string; mode: number } {
  const digits = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
  if (!/^[0-7]{3,4}$/.test(digits)) throw new Refusal(say('AGENT_MODE_NOT_OCTAL'));
  const mode = Number.parseInt(digits, 8);
  if (mode > 0o777) throw new Refusal(say('AGENT_MODE_SPECIAL'));
  return { text: octal(mode), mode };
}

export const octal = (mode: number): string => mode.toString(8).padStart(4, '0');

export function validateTransferBuffer(value: unknown): Buffer {
  if (!Buffer.isBuffer(value)) throw new Refusal('transfer content must be bytes');
  if (value.length > RESOURCE_TRANSFER_MAX_BYTES)
    throw new Refusal(`transfer content exceeds ${RESOURCE_TRANSFER_MAX_BYTES} bytes`);
  return value;
}

export function requireResourceTarget(
  ref: AgentResourceRef | undefined,
  kind: AgentResourceKind,
  boundTargets: readonly AgentResourceRef[],
): AgentResourceRef {
  if (ref?.kind !== kind) throw new Refusal(say('AGENT_WRONG_TARGET_KIND', { kind }));
  const key = agentResourceRefKey(ref);
  if (!boundTargets.some((bound) => agentResourceRefKey(bound) === key))
    throw new Refusal(say('AGENT_TARGET_NOT_OF_RUN'));
  return ref;
}

/**
 * The error for a path with a link in it. The model can then name the real path, which gets judged and
 * approved.
 */
export const leadsElsewhere = (real: string) => new Refusal(say('AGENT_LINK_IN_PATH', { what: real }));

export const nameTaken = () => new Refusal(say('AGENT_NAME_TAKEN'));
export const noPlainFile = () => new Refusal(say('AGENT_NO_PLAIN_FILE'));
