import { say } from './say';

/** What to tell somebody of a failure: its message, or whatever was thrown in its place. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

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

/** Whatever else is wrong, a full disk is: of a file, a folder or a database. */
export function isDiskFull(error: unknown): boolean {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL';
}

/** A domain says no, in words for the person: a rule is broken, or a server that it asked has refused. */
export class Refusal extends Error {}

/** What another record refers to has been deleted. */
export class MissingRecord extends Refusal {}

/**
 * What a person is told of a failure. Whatever no domain has foreseen goes to the log; of it the system's own
 * words are passed on, such as a full disk, and never those of a mistake in the program.
 */
export function tellFailure(error: unknown): string {
  if (error instanceof Refusal || error instanceof CodedError) return error.message;
  console.error(error);
  return isSystemError(error) ? error.message : say('PROGRAM_ERROR');
}

/** Node's own complaints about a call have codes too. */
function isSystemError(error: unknown): error is Error {
  return (
    error instanceof Error &&
    'code' in error &&
    typeof error.code === 'string' &&
    !error.code.startsWith('ERR_')
  );
}
