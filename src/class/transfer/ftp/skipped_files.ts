import { say } from '../../../common/say';
import type { TransferErrorCode } from '../../../common/transfer_error';
import { sayPaths } from '../../ftp/say_paths';

export type Reason =
  | 'FTP_NAMES_ALIKE'
  | 'FTP_FILES_NOT_TAKEN'
  | 'FTP_FILES_REFUSED'
  | 'FTP_KINDS_LEFT_OUT'
  | 'FTP_LISTED_IN_PART'
  | 'FTP_NAMES_WITH_BREAKS'
  | 'FTP_OPEN_TO_OTHERS'
  | 'LOCAL_FILES_UNREADABLE'
  | 'LOCAL_NAMES_ALIKE'
  | 'LOCAL_NAMES_INVALID'
  | 'REPLACED_CHANGED';

/**
 * The codes of the reasons in the list of transfers. Null where the file has been moved, and the person has
 * to know something about it.
 */
const CODES: Record<Reason, TransferErrorCode | null> = {
  FTP_NAMES_ALIKE: 'SFTP_TRANSFER_NAMES_ALIKE',
  FTP_FILES_NOT_TAKEN: 'SFTP_TRANSFER_PERMISSION',
  FTP_FILES_REFUSED: 'SFTP_TRANSFER_PERMISSION',
  FTP_KINDS_LEFT_OUT: 'SFTP_TRANSFER_NO_FILE',
  FTP_LISTED_IN_PART: 'SFTP_TRANSFER_LIMIT',
  FTP_OPEN_TO_OTHERS: null,
  FTP_NAMES_WITH_BREAKS: 'SFTP_TRANSFER_NAME_REFUSED',
  LOCAL_FILES_UNREADABLE: 'SFTP_TRANSFER_PERMISSION',
  LOCAL_NAMES_ALIKE: 'SFTP_TRANSFER_NAMES_ALIKE',
  LOCAL_NAMES_INVALID: 'SFTP_TRANSFER_NAME_REFUSED',
  REPLACED_CHANGED: 'SFTP_TRANSFER_TARGET_CHANGED',
};

/** The files of a folder that can't be moved, while all others are. The person hears of them in the end. */
export class SkippedFiles {
  private readonly paths = new Map<Reason, string[]>();

  add(reason: Reason, path: string): void {
    this.paths.set(reason, [...(this.paths.get(reason) ?? []), path]);
  }

  get count(): number {
    return this.files.length;
  }

  /** Each file that wasn't moved, with the reason as the list of transfers has it. */
  get files(): { path: string; errorCode: TransferErrorCode }[] {
    return [...this.paths].flatMap(([reason, paths]) => {
      const errorCode = CODES[reason];
      return errorCode ? paths.map((path) => ({ path, errorCode })) : [];
    });
  }

  /** The message to the person, with a line for each reason. Empty where everything has been moved. */
  get told(): string {
    return [...this.paths].map(([reason, paths]) => say(reason, { paths: sayPaths(paths) })).join('\n');
  }
}
