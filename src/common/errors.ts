/** The message of an error, or the text of anything else that was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The reason why a program has failed, found in its output. */
export const reasonIn = (output: string): string =>
  /^\w*Error: (.+)/m.exec(output)?.[1] ?? output.trim().split('\n')[0] ?? '';

/** An error that the page recognises by its code, not by its text. */
export class CodedError<Code extends string | number = string | number> extends Error {
  constructor(
    message: string,
    readonly code: Code,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/**
 * The error codes for a full disk. The last one comes from a database with a write-ahead log, before anything
 * is written.
 */
const DISK_FULL = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'];

/** Whether an error means that the disk is full, for a file, a folder or a database. */
export function isDiskFull(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return DISK_FULL.includes(String(code));
}

/**
 * An expected refusal with a message for the person: a rule was broken, or a server has refused something.
 */
export class Refusal extends Error {}

/** A record refers to another one that has been deleted. */
export class MissingRecord extends Refusal {}
