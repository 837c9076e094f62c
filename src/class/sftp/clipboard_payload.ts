/**
 * The record that stands on the system's clipboard for copied or cut remote files. Any program can put one
 * there, so everything about it is checked. It holds no address and no login.
 */

import { randomUUID } from 'node:crypto';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { isPlainRecord } from '../../rules/records';
import type { PlainTextCode } from '../../rules/texts';

export const SFTP_CLIPBOARD_MIME = 'application/x-kv-sftp-files';
const SFTP_CLIPBOARD_VERSION = 1;
const SFTP_CLIPBOARD_KIND = 'kv-sftp-files';

const MAX_PATHS = 1000;
const MAX_PATH_LENGTH = 8192;
const MAX_CONNECTION_KEY_LENGTH = 256;
export const MAX_SESSION_ID_LENGTH = 256;
const MAX_NONCE_LENGTH = 128;
const MAX_BYTES = 4 * 1024 * 1024;
/** A cut lasts less long than a copy: when it was forgotten, it must not move files hours later. */
const LIFETIMES_MS = { copy: 24 * 60 * 60 * 1000, cut: 30 * 60 * 1000 };
/** How far ahead another program's clock may be. */
const MAX_FUTURE_SKEW_MS = 5 * 60 * 1000;

export type ClipboardOperation = keyof typeof LIFETIMES_MS;

export interface SftpClipboardPayload {
  version: typeof SFTP_CLIPBOARD_VERSION;
  kind: typeof SFTP_CLIPBOARD_KIND;
  operation: ClipboardOperation;
  sourceConnectionKey: string;
  sourceSessionId: string;
  /** The paths as they were selected. */
  paths: string[];
  /** Milliseconds since 1970. */
  createdAt: number;
  expiresAt: number;
  /** Tells one copy from the next. */
  nonce: string;
}

const FIELDS = [
  'version',
  'kind',
  'operation',
  'sourceConnectionKey',
  'sourceSessionId',
  'paths',
  'createdAt',
  'expiresAt',
  'nonce',
] as const satisfies (keyof SftpClipboardPayload)[];

const MESSAGES = {
  'not-object': 'CLIPBOARD_NO_RECORD',
  'unknown-field': 'CLIPBOARD_UNKNOWN_FIELD',
  'invalid-version': 'CLIPBOARD_VERSION_INVALID',
  'invalid-kind': 'CLIPBOARD_KIND_INVALID',
  'invalid-operation': 'CLIPBOARD_OPERATION_INVALID',
  'invalid-connection-key': 'CLIPBOARD_CONNECTION_INVALID',
  'invalid-session-id': 'CLIPBOARD_SESSION_INVALID',
  'invalid-paths': 'CLIPBOARD_COUNT_INVALID',
  'invalid-path': 'CLIPBOARD_PATH_INVALID',
  'duplicate-path': 'CLIPBOARD_PATH_TWICE',
  'invalid-created-at': 'CLIPBOARD_TIME_INVALID',
  'invalid-expires-at': 'CLIPBOARD_END_INVALID',
  'invalid-expiration-range': 'CLIPBOARD_LIFETIME_INVALID',
  'invalid-nonce': 'CLIPBOARD_NONCE_INVALID',
  'created-in-future': 'CLIPBOARD_FROM_FUTURE',
  expired: 'CLIPBOARD_EXPIRED',
} as const satisfies Record<string, PlainTextCode>;

export type PayloadFailure = keyof typeof MESSAGES;

export type PayloadValidation =
  { valid: true; payload: SftpClipboardPayload } | { valid: false; code: PayloadFailure; message: string };

export interface PayloadOptions {
  /** The time to check against; without it, the system's clock. */
  now?: number | (() => number);
}

/** Checks in a fixed order, so that the same content always fails for the same reason. */
export function validateSftpClipboardPayload(
  value: unknown,
  { now = Date.now }: PayloadOptions = {},
): PayloadValidation {
  const fail = (code: PayloadFailure, text: PlainTextCode = MESSAGES[code]) =>
    ({ valid: false, code, message: say(text) }) as const;
  if (!isPlainRecord(value)) return fail('not-object');
  if (Object.keys(value).some((key) => !FIELDS.includes(key as never))) return fail('unknown-field');
  if (FIELDS.some((key) => !Object.hasOwn(value, key))) {
    return fail('unknown-field', 'CLIPBOARD_FIELD_MISSING');
  }
  const failure = firstFailure(value);
  if (failure) return fail(failure);

  const payload = Object.fromEntries(
    FIELDS.map((key) => [key, value[key]]),
  ) as unknown as SftpClipboardPayload;
  payload.paths = [...payload.paths];
  const time = readClock(now);
  if (!Number.isFinite(time)) return fail('expired', 'CLIPBOARD_CLOCK_INVALID');
  if (payload.createdAt > time + MAX_FUTURE_SKEW_MS) return fail('created-in-future');
  if (time >= payload.expiresAt) return fail('expired');
  return { valid: true, payload };
}

function firstFailure(value: Record<string, unknown>): PayloadFailure | undefined {
  const { operation, paths, createdAt, expiresAt } = value;
  if (value.version !== SFTP_CLIPBOARD_VERSION) return 'invalid-version';
  if (value.kind !== SFTP_CLIPBOARD_KIND) return 'invalid-kind';
  if (operation !== 'copy' && operation !== 'cut') return 'invalid-operation';
  if (!isConnectionKey(value.sourceConnectionKey)) return 'invalid-connection-key';
  if (!isSafeText(value.sourceSessionId, MAX_SESSION_ID_LENGTH)) return 'invalid-session-id';
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MAX_PATHS) return 'invalid-paths';
  const seen = new Set<unknown>();
  for (const path of paths) {
    if (!isSafeSftpRemotePath(path)) return 'invalid-path';
    if (seen.has(path)) return 'duplicate-path';
    seen.add(path);
  }
  if (!isTimestamp(createdAt)) return 'invalid-created-at';
  if (!isTimestamp(expiresAt)) return 'invalid-expires-at';
  const lifetime = expiresAt - createdAt;
  if (lifetime <= 0 || lifetime > LIFETIMES_MS[operation]) return 'invalid-expiration-range';
  return isSafeText(value.nonce, MAX_NONCE_LENGTH) ? undefined : 'invalid-nonce';
}

function readClock(now: number | (() => number)): number {
  try {
    return typeof now === 'function' ? now() : now;
  } catch {
    // A record whose age nobody can tell doesn't count.
    return Number.NaN;
  }
}

export function createSftpClipboardPayload(
  sourceConnectionKey: string,
  sourceSessionId: string,
  operation: ClipboardOperation,
  paths: string[],
  { createdAt = Date.now(), expiresAt, nonce = randomUUID() }: Partial<SftpClipboardPayload> = {},
): SftpClipboardPayload {
  return requireValid(
    {
      version: SFTP_CLIPBOARD_VERSION,
      kind: SFTP_CLIPBOARD_KIND,
      operation,
      sourceConnectionKey,
      sourceSessionId,
      paths,
      createdAt,
      expiresAt: expiresAt ?? createdAt + LIFETIMES_MS[operation],
      nonce,
    },
    { now: createdAt },
  );
}

export function encodeSftpClipboardPayload(payload: SftpClipboardPayload, options?: PayloadOptions): string {
  const text = JSON.stringify(requireValid(payload, options));
  if (Buffer.byteLength(text) > MAX_BYTES) throw new Refusal(say('CLIPBOARD_TOO_LARGE'));
  return text;
}

function requireValid(value: unknown, options?: PayloadOptions): SftpClipboardPayload {
  const result = validateSftpClipboardPayload(value, options);
  if (!result.valid) throw new Refusal(result.message);
  return result.payload;
}

/** Gives null for anything that is not such a record, or has expired. */
export function decodeSftpClipboardPayload(
  encoded: string | Uint8Array,
  options?: PayloadOptions,
): SftpClipboardPayload | null {
  try {
    if (Buffer.byteLength(encoded) > MAX_BYTES) return null;
    const isText = typeof encoded === 'string';
    const text = isText ? encoded : new TextDecoder('utf-8', { fatal: true }).decode(encoded);
    const value: unknown = JSON.parse(text);
    const result = validateSftpClipboardPayload(value, options);
    return result.valid ? result.payload : null;
  } catch {
    // Content of other programs is no error to report.
    return null;
  }
}

export function isConnectionKey(value: unknown): value is string {
  return isSafeText(value, MAX_CONNECTION_KEY_LENGTH);
}

/** Tells whether a text has no control characters, and no blanks around it unless they may be there. */
function isSafeText(value: unknown, longest: number, mayHaveBlanksAround = false): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= longest &&
    (mayHaveBlanksAround || value.trim() === value) &&
    !/\p{Cc}/u.test(value)
  );
}

/** Tells whether a path is absolute, not the root, and written in the shortest way. */
function isSafeSftpRemotePath(value: unknown): value is string {
  if (!isSafeText(value, MAX_PATH_LENGTH, true) || !value.startsWith('/')) return false;
  return value
    .slice(1)
    .split('/')
    .every((name) => name !== '' && name !== '.' && name !== '..');
}

function isTimestamp(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
