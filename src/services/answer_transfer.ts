import { CodedError, Refusal } from '../common/errors';
import { TransferError, transferErrorCode } from '../common/transfer_error';
import type { ServiceResult } from '../types/service_result';
import { answer } from './base';

/** The result of one request about file transfers, whose failures have one of their codes and no other text. */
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

/** Such as that a choice was called off. What a server says is another kind of refusal, and may name paths. */
function isForPerson(error: unknown): boolean {
  return error instanceof Refusal && error.constructor === Refusal;
}
