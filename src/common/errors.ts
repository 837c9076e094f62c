/** What to tell somebody of a failure: its message, or whatever was thrown in its place. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The same of a program that has failed, from what it has written. */
export const reasonIn = (output: string): string =>
  /^\w*Error: (.+)/m.exec(output)?.[1] ?? output.trim().split('\n')[0] ?? '';

/** A failure that the page tells from others by its code, not by its text. */
export class CodedError<Code extends string | number = string | number> extends Error {
  constructor(
    message: string,
    readonly code: Code,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The last one is what a write-ahead log meets before anything is written. */
const DISK_FULL = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'];

/** Whatever else is wrong, a full disk is: of a file, a folder or a database. */
export function isDiskFull(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return DISK_FULL.includes(String(code));
}

/** A domain says no, in words for the person: a rule is broken, or a server that it asked has refused. */
export class Refusal extends Error {}

/** What another record refers to has been deleted. */
export class MissingRecord extends Refusal {}
