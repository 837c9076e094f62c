/** The files of a folder that stayed behind while all the rest was moved. */
import { posix } from 'node:path';
import type { TransferErrorCode } from '../../common/transfer_error';
import type { LeftOutFile, LeftOutRecord } from './types';

/**
 * The names of such files take no more than this in a record; the others are only counted. New work leaves
 * room for as much.
 */
export const LEFT_OUT_BYTES = 8 * 1024;

/** Failures that say something about one file, and nothing about the others of its folder. */
const OF_ONE_FILE: readonly TransferErrorCode[] = [
  'SFTP_TRANSFER_PERMISSION',
  'SFTP_TRANSFER_SOURCE_CHANGED',
  'SFTP_TRANSFER_TARGET_CHANGED',
  'SFTP_TRANSFER_TYPE_MISMATCH',
  'SFTP_TRANSFER_NAME_REFUSED',
  'SFTP_TRANSFER_REFUSED',
  'SFTP_TRANSFER_DISK_FAILED',
  'SFTP_TRANSFER_NO_FILE',
  'SFTP_TRANSFER_LINK_ALONE',
];

export const isOfOneFile = (code: TransferErrorCode): boolean => OF_ONE_FILE.includes(code);

/** Stands for the folder itself, where its list of files isn't whole: nobody can name what was left out. */
export const FOLDER_ITSELF = '.';

export class LeftOut {
  private readonly reasons = new Map<string, TransferErrorCode>();

  /** The file's path begins below the transferred folder. */
  add(file: string, errorCode: TransferErrorCode): void {
    this.reasons.set(file, errorCode);
  }

  has(file: string): boolean {
    return this.reasons.has(file);
  }

  /** What the task's record holds about the files that were left out; undefined where there are none. */
  get record(): LeftOutRecord | undefined {
    const files: LeftOutFile[] = [];
    let bytes = 0;
    for (const [file, errorCode] of this.reasons) {
      const one = { file, errorCode };
      bytes += Buffer.byteLength(JSON.stringify(one)) + 1;
      if (bytes > LEFT_OUT_BYTES) break;
      files.push(one);
    }
    return this.reasons.size > 0 ? { count: this.reasons.size, files } : undefined;
  }
}

/**
 * The files that the next attempt takes. Undefined where it has to take all, since the record doesn't name every one.
 */
export const leftToMove = ({
  leftOut,
}: {
  leftOut?: LeftOutRecord | undefined;
}): LeftOutRecord | undefined => (leftOut?.count === leftOut?.files.length ? leftOut : undefined);

/**
 * Gives a function that tells what an attempt takes of a folder: all, or what was left out, with the folders
 * on the way there.
 */
export function choiceOf(leftOut: LeftOutRecord | undefined): (inTree: string) => boolean {
  if (!leftOut) return () => true;
  const chosen = new Set(leftOut.files.map(({ file }) => file));
  if (chosen.has(FOLDER_ITSELF)) return () => true;
  const onTheWay = new Set([...chosen].flatMap(foldersAbove));
  return (inTree) =>
    onTheWay.has(inTree) || chosen.has(inTree) || foldersAbove(inTree).some((folder) => chosen.has(folder));
}

/** The folders on the way to a path, from the top of the tree on, which is the empty text. */
function foldersAbove(inTree: string): string[] {
  const above = [''];
  for (let path = posix.dirname(inTree); path !== '.'; path = posix.dirname(path)) above.push(path);
  return above;
}
