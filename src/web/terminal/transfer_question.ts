import type { ServiceFailure } from '../../types/service_result';
import { t } from '../locales';

const UNFINISHED = ['queued', 'running', 'paused'];
/** The history can't be read now, which says nothing about the transfers themselves. */
const HISTORY_FAILURES: unknown[] = ['SFTP_TRANSFER_WRITE_FAILED', 'SFTP_TRANSFER_STATE_INVALID'];

/** What the person must agree to before these file sessions of a server end; nothing when none is at work. */
export async function transferQuestion(
  connectionKey: string,
  termIds: string[],
): Promise<string | undefined> {
  const source = await window.sftp.resolveTransferSource({ connectionKey });
  if (!source.ok) return uncertain(source);
  if (!source.data) return undefined;
  const list = await window.sftp.listTransferTasks({ sourceId: source.data.sourceId });
  if (!list.ok) return uncertain(list);
  const count = list.data.tasks.filter(
    ({ termId, state }) => termId && termIds.includes(termId) && UNFINISHED.includes(state),
  ).length;
  return count > 0 ? t('sftpTransfer.closeConnectionMessage', { count }) : undefined;
}

function uncertain({ code, error }: ServiceFailure): string {
  if (HISTORY_FAILURES.includes(code)) return t('sftpTransfer.closeUncertainMessage');
  throw new Error(error);
}
