/** What the program and its thread for remote files say to each other. */
import type { LoginQuestions } from '../../types/trust';
import type { LeftCommand } from './command';
import type { ThreadClient, ThreadClientStart } from './thread/thread_client';

export type Request =
  | { client: number; start: ThreadClientStart }
  | { client: number; call: number; method: keyof ThreadClient; args: unknown[] }
  /** Asks a running call to stop; it answers in any case. */
  | { cancel: number };

export type Reply =
  | { call: number; value: unknown }
  | { call: number; error: SentError }
  | { client: number; event: ThreadClientEvent };

export type ThreadClientEvent =
  /** `address` is this machine's own end of the line, where there is no proxy or jump host on the way. */
  | { ready: true; address: string | undefined }
  /** The line carries nothing, though somebody waits for an answer, or does so again. */
  | { silent: boolean }
  | { ended: SentError | null }
  /** Wants `answerHostKey`. */
  | { hostKey: Uint8Array }
  /** Wants `answerQuestions`. */
  | { questions: LoginQuestions }
  /** The server answers what it is asked, whoever asked. */
  | { heard: true }
  | { filesClosed: true }
  /** A command that goes on should this program end has begun, or is over. */
  | { lasting: LeftCommand; isOver: boolean };

/** What the thread's methods get beside their arguments. */
export interface CallContext {
  signal: AbortSignal;
}

/** Errors lose everything but their message on the way. */
export interface SentError {
  message: string;
  code: unknown;
  level: string | undefined;
  /** Of a command that may go on. */
  left?: unknown;
}

export function sendable(error: unknown): SentError {
  const { message, code, level, left } = error as Partial<SentError>;
  return { message: message ?? String(error), code, level, ...(left !== undefined && { left }) };
}

export function received({ message, code, level, left }: SentError): Error {
  const fields = { ...(code !== undefined && { code }), ...(level && { level }) };
  return Object.assign(new Error(message), fields, left !== undefined && { left });
}

/** A view of a larger block would take the whole block with it. */
export function packed<T>(value: T): T | Uint8Array {
  const isPart = value instanceof Uint8Array && value.byteLength < value.buffer.byteLength;
  return isPart ? new Uint8Array(value) : value;
}

/** Of bytes, or a list of them, which are handed over in place of being copied. */
export function memoryOf(value: unknown): ArrayBuffer[] {
  const parts = Array.isArray(value) ? value : [value];
  return parts.filter((part) => part instanceof Uint8Array).map(({ buffer }) => buffer as ArrayBuffer);
}

/** Bytes arrive as another kind than the libraries take. */
export function unpacked(value: unknown): unknown {
  return value instanceof Uint8Array ? Buffer.from(value.buffer, value.byteOffset, value.byteLength) : value;
}
