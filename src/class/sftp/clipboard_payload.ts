/**
 * The record that stands on the system's clipboard for copied or cut remote files. Any program can put one
 * there, so everything about it is checked. It holds no address and no login.
 */

import { randomUUID } from 'node:crypto';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { isPlainRecord } from '../../rules/records';

export const SFTP_CLIPBOARD_MIME = 'application/x-kv-sftp-files';
const SFTP_CLIPBOARD_VERSION = 1;
const SFTP_CLIPBOARD_KIND = 'kv-sftp-files';

const MAX_PATHS = 1000;
const MAX_PATH_LENGTH = 8192;
const MAX_CONNECTION_KEY_LENGTH = 256;
export const MAX_SESSION_ID_LENGTH = 256;
const MAX_NONCE_LENGTH = 128;
const MAX_BYTES = 4 * 1024 * 1024;
/** A cut that was forgotten must not move files hours later. */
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
  /** As they were selected. */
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
  'not-object': 'SFTP 剪贴板内容必须是 JSON 对象',
  'unknown-field': 'SFTP 剪贴板包含不支持的字段',
  'invalid-version': 'SFTP 剪贴板版本不受支持',
  'invalid-kind': 'SFTP 剪贴板类型无效',
  'invalid-operation': 'SFTP 剪贴板操作无效',
  'invalid-connection-key': 'SFTP 来源连接标识无效',
  'invalid-session-id': 'SFTP 来源会话标识无效',
  'invalid-paths': 'SFTP 剪贴板路径数量无效',
  'invalid-path': 'SFTP 剪贴板包含非规范的远端路径',
  'duplicate-path': 'SFTP 剪贴板包含重复的远端路径',
  'invalid-created-at': 'SFTP 剪贴板创建时间无效',
  'invalid-expires-at': 'SFTP 剪贴板失效时间无效',
  'invalid-expiration-range': 'SFTP 剪贴板有效期范围无效',
  'invalid-nonce': 'SFTP 剪贴板 nonce 无效',
  'created-in-future': 'SFTP 剪贴板创建时间晚于当前时间',
  expired: 'SFTP 剪贴板内容已过期',
};

export type PayloadFailure = keyof typeof MESSAGES;

export type PayloadValidation =
  { valid: true; payload: SftpClipboardPayload } | { valid: false; code: PayloadFailure; message: string };

export interface PayloadOptions {
  /** The system's clock without it. */
  now?: number | (() => number);
}

/** Checks in a fixed order, so that the same content always fails for the same reason. */
export function validateSftpClipboardPayload(
  value: unknown,
  { now = Date.now }: PayloadOptions = {},
): PayloadValidation {
  const fail = (code: PayloadFailure, message = MESSAGES[code]) => ({ valid: false, code, message }) as const;
  if (!isPlainRecord(value)) return fail('not-object');
  if (Object.keys(value).some((key) => !FIELDS.includes(key as never))) return fail('unknown-field');
  if (FIELDS.some((key) => !Object.hasOwn(value, key))) {
    return fail('unknown-field', 'SFTP 剪贴板缺少必要字段');
  }
  const failure = firstFailure(value);
  if (failure) return fail(failure);

  const payload = Object.fromEntries(
    FIELDS.map((key) => [key, value[key]]),
  ) as unknown as SftpClipboardPayload;
  payload.paths = [...payload.paths];
  const time = readClock(now);
  if (!Number.isFinite(time)) return fail('expired', 'SFTP 剪贴板时钟无效');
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
    // Content whose age nobody can tell doesn't count.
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

/** Null for whatever is not such a record, or no longer one. */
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
    // Other programs' content is none of ours to report.
    return null;
  }
}

export function isConnectionKey(value: unknown): value is string {
  return isSafeText(value, MAX_CONNECTION_KEY_LENGTH);
}

/** Has no control characters, and no blanks around it unless they may be there. */
function isSafeText(value: unknown, longest: number, mayHaveBlanksAround = false): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= longest &&
    (mayHaveBlanksAround || value.trim() === value) &&
    !/\p{Cc}/u.test(value)
  );
}

/** Absolute, not the root, and written in the shortest way. */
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
