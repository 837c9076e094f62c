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
} as const satisfies Record<string, TextCode>;

export type PutErrorCode = keyof typeof FAILURES;

export class PutError extends CodedError<PutErrorCode> {
  constructor(code: PutErrorCode, options?: ErrorOptions) {
    super(say(FAILURES[code]), code, options);
  }
}
