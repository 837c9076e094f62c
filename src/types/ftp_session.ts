/** Messages between the page and the open FTP sessions. A session is identified by its `ftpId`. */
import type { TextEncoding } from './text_encoding';

export const FtpFileType = { unknown: 0, file: 1, directory: 2, symbolicLink: 3 } as const;

export interface FtpEntry {
  name: string;
  /** One of `FtpFileType`. */
  type: number;
  size: number;
  /** Digits from 0 to 7; missing where the server doesn't tell them. */
  permissions?: { user: number; group: number; world: number };
  user?: string;
  group?: string;
  /** The target of a symbolic link. */
  link?: string;
  /** The date as it stands in the server's listing. */
  rawModifiedAt: string;
  /** An ISO 8601 time in UTC; only where the server tells exact times. */
  modifiedAt?: string;
  /**
   * The local time on this machine as "YYYY-MM-DD HH:mm:ss", or only the date if the time of day isn't known.
   */
  updateTime: string | null;
}

export interface FtpText {
  content: string;
  /** Missing when the text is in UTF-8. */
  encoding?: TextEncoding;
  /** Set for a file that would be damaged if it were saved as text. */
  readOnly?: true;
}

export const FtpSessionStatus = { error: 0, timeout: 1, closed: 2 } as const;

/** Sent when a session has ended. Calls with its id fail from then on. */
export interface FtpSessionEvent {
  ftpId: string;
  /** One of `FtpSessionStatus`. */
  status: number;
  message: string;
}

/** How the files of an upload were chosen. */
export const FtpUploadSource = { files: 0, folders: 1, dropped: 2 } as const;

export interface FtpRemoteItem {
  path: string;
  /** One of `FtpFileType`; only files and directories can be downloaded. */
  type: number;
}

/** A file or folder that may be replaced by a transfer. `path` is the path of the new one at its source. */
export interface FtpReplacement {
  path: string;
  /** The state of the old one when the person was asked. If it has changed since, it isn't replaced. */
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
  conflicts: {
    remotePath: string;
    localPath: string;
    conflict: boolean;
    /** What is sent is a folder. Where one of its name exists, it is merged into that. */
    isDirectory: boolean;
    standing?: string | undefined;
  }[];
}

/** The error of a transfer that the person has cancelled. */
export const FTP_CANCELED = 'cancel';

export const FtpTransferStatus = { pending: 0, running: 1, success: 2, failed: 3 } as const;

interface TransferNews {
  ftpId: string;
  /** The file or folder that the person asked to transfer. */
  name: string;
  /** While the transfer runs, the remote path of the file that is being sent or fetched. */
  fileName: string;
}

export type FtpTransferEvent = TransferNews &
  (
    | { status: typeof FtpTransferStatus.pending }
    | {
        status: typeof FtpTransferStatus.running;
        type: 'upload' | 'download';
        /** In percent, always below 100. */
        progress: number;
        /** Bytes per second. */
        bytes: number;
        /** How many bytes of the whole file or folder have been transferred so far. */
        bytesOverall: number;
        total: number;
      }
    | {
        status: typeof FtpTransferStatus.success;
        total: number;
        progress: 100;
        /** Which parts of a folder could not be transferred, and why. */
        error?: string | undefined;
      }
    /** The item is of a kind that can't be transferred. The others go on. */
    | { status: typeof FtpTransferStatus.failed; error: string }
  );
