/** What travels between the page and the open FTP sessions. A session is known by its `ftpId`. */
import type { TextEncoding } from './text_encoding';

export const FtpFileType = { unknown: 0, file: 1, directory: 2, symbolicLink: 3 } as const;

export interface FtpEntry {
  name: string;
  /** One of `FtpFileType`. */
  type: number;
  size: number;
  /** Each 0 to 7; missing where the server tells none. */
  permissions?: { user: number; group: number; world: number };
  user?: string;
  group?: string;
  /** Where a symbolic link leads. */
  link?: string;
  /** The date as the server's listing has it. */
  rawModifiedAt: string;
  /** In UTC as ISO 8601 has it; only where the server tells exact times. */
  modifiedAt?: string;
  /** This machine's local time as "YYYY-MM-DD HH:mm:ss", without the time of day where none is known. */
  updateTime: string | null;
}

export interface FtpText {
  content: string;
  /** Missing for UTF-8. */
  encoding?: TextEncoding;
  /** Marks a file that can't be saved as text without damage. */
  readOnly?: true;
}

export const FtpSessionStatus = { error: 0, timeout: 1, closed: 2 } as const;

/** The session has ended, and its id answers no more. */
export interface FtpSessionEvent {
  ftpId: string;
  /** One of `FtpSessionStatus`. */
  status: number;
  message: string;
}

/** Where the paths of an upload come from. */
export const FtpUploadSource = { files: 0, folders: 1, dropped: 2 } as const;

export interface FtpRemoteItem {
  path: string;
  /** One of `FtpFileType`; only files and directories can be downloaded. */
  type: number;
}

/** What may give way to something that is moved, which is known by its path where it comes from. */
export interface FtpReplacement {
  path: string;
  /** As it was when the person was asked; anything else stays. */
  standing?: string | undefined;
}

export interface FtpDownloadCheck {
  /** The folder that the person has chosen. */
  localDir: string;
  inConflict: boolean;
  conflicts: (FtpRemoteItem & { conflict: boolean; standing?: string | undefined })[];
}

export interface FtpUploadCheck {
  remoteDir: string;
  inConflict: boolean;
  conflicts: { remotePath: string; localPath: string; conflict: boolean; standing?: string | undefined }[];
}

/** What a transfer fails with that the person has ended. */
export const FTP_CANCELED = 'cancel';

export const FtpTransferStatus = { pending: 0, running: 1, success: 2, failed: 3 } as const;

interface TransferNews {
  ftpId: string;
  /** The file or folder that was asked for. */
  name: string;
  /** While it runs, the remote path of the file that is being moved. */
  fileName: string;
}

export type FtpTransferEvent = TransferNews &
  (
    | { status: typeof FtpTransferStatus.pending }
    | {
        status: typeof FtpTransferStatus.running;
        type: 'upload' | 'download';
        /** Percent, always below 100. */
        progress: number;
        /** Moved in a second. */
        bytes: number;
        /** Moved of the whole file or folder so far. */
        bytesOverall: number;
        total: number;
      }
    | {
        status: typeof FtpTransferStatus.success;
        total: number;
        progress: 100;
        /** What of a folder could not be transferred, and why. */
        error?: string | undefined;
      }
    /** It is of a kind that can't be transferred; the others go on. */
    | { status: typeof FtpTransferStatus.failed; error: string }
  );
