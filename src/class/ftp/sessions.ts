import { Refusal } from '../../common/errors';
import type { FtpAccess } from '../../types/saved_ftp';

const missing = (): never => {
  throw new Refusal('此功能尚未完成');
};

export const openFtp = async (_access: FtpAccess): Promise<string> => missing();
export const openSavedFtp = async (_id: string): Promise<string> => missing();
export const closeFtp = async (_ftpId: string): Promise<void> => missing();
