/*
 * Turns down FTP downloads and uploads alike: every exported function rejects with the same
 * Refusal and uses none of its arguments.
 */
import { Refusal } from '../../common/errors';
import type { FtpDownloadCheck, FtpRemoteItem, FtpUploadCheck } from '../../types/ftp_session';

/**
 * The return type never fits whatever result a caller promises. Since the callers are async, the
 * throw reaches theirs as a rejected promise.
 */
const missing = (): never => {
  throw new Refusal('此功能尚未完成');
};

export const chooseFtpDownload = async (
  _ftpId: string,
  _remotes: FtpRemoteItem[],
): Promise<FtpDownloadCheck> => missing();
export const downloadFtp = async (_ftpId: string, _dir: string, _remotes: FtpRemoteItem[]): Promise<void> =>
  missing();
export const chooseFtpUpload = async (
  _ftpId: string,
  _dir: string,
  _source: number,
): Promise<FtpUploadCheck> => missing();
export const checkFtpUpload = async (
  _ftpId: string,
  _dir: string,
  _paths: string[],
): Promise<FtpUploadCheck> => missing();
export const uploadFtp = async (
  _ftpId: string,
  _dir: string,
  _paths: string[],
  _source: number,
): Promise<void> => missing();
export const cancelFtp = async (_ftpId: string, _direction: 'upload' | 'download'): Promise<void> =>
  missing();
