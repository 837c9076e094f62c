import type { ServiceFailure, ServiceResult } from '../../types/service_result';
import { t } from '../locales';

/** What the page needs of the file transfers to know whether any are under way. */
interface TransferCalls {
  resolveTransferSource(source: {
    connectionKey: string;
  }): Promise<ServiceResult<{ sourceId: string } | null>>;
  listTransferTasks(source: {
    sourceId: string;
  }): Promise<ServiceResult<{ tasks: { termId: string; state: string }[] }>>;
}

const TRANSFER_METHODS = [
  'listTransferSources',
  'resolveTransferSource',
  'listTransferTasks',
  'controlTransfer',
  'removeTransfer',
  'prepareTransferRetry',
  'retryTransfer',
  'openTransferLocal',
  'getTransferRemoteLocation',
  'checkDownloadConflictForPaths',
];

const UNFINISHED = ['queued', 'running', 'paused'];
/** The history can't be read now, which says nothing about the transfers themselves. */
const HISTORY_FAILURES: unknown[] = ['SFTP_TRANSFER_WRITE_FAILED', 'SFTP_TRANSFER_STATE_INVALID'];

/** The program's file transfers, when it has all that showing and steering them takes. */
export function transferCalls(): TransferCalls | undefined {
  const { sftp, sftp_transfer_callbacks: events } = window as {
    sftp?: Record<string, unknown>;
    sftp_transfer_callbacks?: unknown;
  };
  const isComplete = events && TRANSFER_METHODS.every((method) => typeof sftp?.[method] === 'function');
  return isComplete ? (sftp as unknown as TransferCalls) : undefined;
}

/** What the person must agree to before these file sessions of a server end; nothing when none is at work. */
export async function transferQuestion(
  connectionKey: string,
  termIds: string[],
): Promise<string | undefined> {
  const calls = transferCalls();
  if (!calls) return t('sftpTransfer.closeUnavailableMessage');
  const source = await calls.resolveTransferSource({ connectionKey });
  if (!source.ok) return uncertain(source);
  if (!source.data) return undefined;
  const list = await calls.listTransferTasks({ sourceId: source.data.sourceId });
  if (!list.ok) return uncertain(list);
  const count = list.data.tasks.filter(
    ({ termId, state }) => termIds.includes(termId) && UNFINISHED.includes(state),
  ).length;
  return count > 0 ? t('sftpTransfer.closeConnectionMessage', { count }) : undefined;
}

function uncertain({ code, error }: ServiceFailure): string {
  if (HISTORY_FAILURES.includes(code)) return t('sftpTransfer.closeUncertainMessage');
  throw new Error(error);
}
