import { Refusal } from '../../common/errors';
import type { FtpEntry, FtpText } from '../../types/ftp_session';

const missing = (): never => {
  throw new Refusal('此功能尚未完成');
};

export const listFtp = async (_ftpId: string, _path: string): Promise<FtpEntry[]> => missing();
export const readFtpText = async (_ftpId: string, _path: string): Promise<FtpText> => missing();
export const writeFtpText = async (_ftpId: string, _path: string, _text: string): Promise<void> => missing();
export const createFtpDirectory = async (_ftpId: string, _path: string): Promise<void> => missing();
export const createFtpFile = async (_ftpId: string, _path: string, _text: string): Promise<void> => missing();
export const deleteFtp = async (_ftpId: string, _path: string, _isDir: boolean): Promise<void> => missing();
export const renameFtp = async (_ftpId: string, _oldPath: string, _newPath: string): Promise<void> =>
  missing();
export const changeFtpMode = async (_ftpId: string, _path: string, _mode: string): Promise<void> => missing();
export const previewFtpImage = async (_ftpId: string, _path: string): Promise<{ base64: string }> =>
  missing();
