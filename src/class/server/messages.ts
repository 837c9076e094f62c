/** The messages between the program and its thread for remote files. */
import type { LoginQuestions } from '../../types/trust';
import type { LeftCommand } from './command';
import type { ThreadClient, ThreadClientStart } from './thread/thread_client';

export type Request =
  | { client: number; start: ThreadClientStart }
  | { client: number; call: number; method: keyof ThreadClient; args: unknown[] }
  /** Asks a running call to stop. The call gives an answer in any case. */
  | { cancel: number };

export type Reply =
  | { call: number; value: unknown }
  | { call: number; error: SentError }
  | { client: number; event: ThreadClientEvent };

export type ThreadClientEvent =
  /** `address` is this machine's own end of the line, where there is no proxy or jump host on the way. */
  | { ready: true; address: string | undefined }
  /** True when the line carries nothing, though somebody waits for an answer; false when it does so again. */
  | { silent: boolean }
  | { ended: SentError | null }
  /** The server's key, which the program accepts or refuses with `answerHostKey`. */
  | { hostKey: Uint8Array }
  /** The server's questions at the login, which the program answers with `answerQuestions`. */
  | { questions: LoginQuestions }
  /** The server has answered a request. */
  | { heard: true }
  | { filesClosed: true }
  /** A command that goes on should this program end has begun, or is over. */
  | { lasting: LeftCommand; isOver: boolean };

/** The first argument of each of the thread's methods; those of the caller follow. */
export interface CallContext {
  signal: AbortSignal;
}

/** An error as it goes between threads. Sent as it is, it would lose everything but its message. */
export interface SentError {
  message: string;
  code: unknown;
  level: string | undefined;
  /** The command that may still run, when that is what the error is about. */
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

/** Copies bytes that are a part of a larger block, which would otherwise be sent as a whole. */
export function packed<T>(value: T): T | Uint8Array {
  const isPart = value instanceof Uint8Array && value.byteLength < value.buffer.byteLength;
  return isPart ? new Uint8Array(value) : value;
}

/** The memory of bytes, or of a list of them. It is handed over in place of being copied. */
export function memoryOf(value: unknown): ArrayBuffer[] {
  const parts = Array.isArray(value) ? value : [value];
  return parts.filter((part) => part instanceof Uint8Array).map(({ buffer }) => buffer as ArrayBuffer);
}

/** Bytes arrive as a `Uint8Array`, and the libraries take a `Buffer`. */
export function unpacked(value: unknown): unknown {
  return value instanceof Uint8Array ? Buffer.from(value.buffer, value.byteOffset, value.byteLength) : value;
}
