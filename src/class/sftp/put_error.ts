import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import type { TextCode } from '../../rules/texts';

const FAILURES = {
  FILE_EXISTS: 'TARGET_EXISTS',
  /** A folder or a device has the name. */
  NO_FILE: 'TARGET_NOT_A_FILE',
  /** The copy beside the old file arrived with another size. */
  FILE_NOT_STORED: 'SAVE_CUT',
  FILE_NO_SPACE: 'SERVER_DISK_FULL',
  /** There is room for the new content only in the place of the old one. */
  FILE_NO_ROOM_BESIDE: 'SERVER_NO_ROOM_FOR_BOTH',
  FILE_INCOMPLETE: 'SERVER_FILE_CUT',
  /** A folder merges into another one, and what has a file's name there may not be replaced. */
  FILE_REFUSED: 'NO_PERMISSION',
  /** A folder has the name of a file, or the other way round. */
  OTHER_KIND: 'OTHER_KIND_THERE',
} as const satisfies Record<string, TextCode>;

export type PutErrorCode = keyof typeof FAILURES;

export class PutError extends CodedError<PutErrorCode> {
  constructor(
    code: PutErrorCode,
    options?: ErrorOptions,
    /** The file in a folder that was the reason, by its path from that folder on. */
    readonly file?: string,
  ) {
    const reason = say(FAILURES[code]);
    super(file === undefined ? reason : say('REASON_AT', { path: file, reason }), code, options);
  }
}
