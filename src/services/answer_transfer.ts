import { CodedError, Refusal } from '../common/errors';
import { TransferError, transferErrorCode } from '../common/transfer_error';
import type { ServiceResult } from '../types/service_result';
import { answer } from './base';

/**
 * Answers a request about file transfers. Errors get one of the codes for transfers, and no text of their
 * own.
 */
export async function answerTransfer<T>(
  work: () => Promise<T>,
): Promise<ServiceResult<T extends void ? null : T>> {
  let file: string | undefined;
  const result = await answer(async () => {
    try {
      return await work();
    } catch (error) {
      if (error instanceof TransferError) file = error.file;
      if (error instanceof CodedError || isForPerson(error)) throw error;
      const code = transferErrorCode(error);
      if (code === 'SFTP_TRANSFER_FAILED') console.error(error);
      throw new TransferError(code, { cause: error });
    }
  });
  return result.ok || file === undefined ? result : { ...result, file };
}

/**
 * Whether the error's text is meant for the person, for example that they have canceled a choice. Texts from
 * a server have another error class, and may contain paths.
 */
function isForPerson(error: unknown): boolean {
  return error instanceof Refusal && error.constructor === Refusal;
}
