import type { ServiceResult } from '../../../types/service_result';
import { t } from '../../locales';

const UNFINISHED = ['queued', 'running', 'paused'];

/** The unfinished transfers that end with one file session on a server, as texts for a question. */
export async function unfinishedIn(termId: string, name: string, connectionKey: string): Promise<string[]> {
  const source = termId ? await window.sftp.resolveTransferSource({ connectionKey }) : undefined;
  if (!source || (source.ok && !source.data)) return [];
  const sourceId = source.ok && source.data?.sourceId;
  if (!sourceId) return [t('extra.ending.unknown', { name })];
  return nameUnfinished(name, await window.sftp.listTransferTasks({ sourceId }), (one) => one === termId);
}

/**
 * The unfinished transfers that end with the program, on this machine and in all sessions, as texts for a
 * question.
 */
export async function unfinishedTransfers(): Promise<string[]> {
  const sources = await window.sftp.listTransferSources();
  const names = await Promise.all([
    window.localTransfer.list().then((list) => nameUnfinished(t('word.localTerminal'), list)),
    ...(sources.ok ? sources.data.sources : []).map(async ({ sourceId, label }) =>
      nameUnfinished(label, await window.sftp.listTransferTasks({ sourceId }), Boolean),
    ),
  ]);
  return names.flat();
}

type TaskList = ServiceResult<{ tasks: { state: string; termId?: string | null }[] }>;

/**
 * Counts the unfinished transfers in a list. If the list can't be read, the text says that there may be some.
 */
function nameUnfinished(
  name: string,
  list: TaskList,
  isMeant = (_termId: string | null | undefined) => true,
): string[] {
  if (!list.ok) return [t('extra.ending.unknown', { name })];
  const { tasks } = list.data;
  const count = tasks.filter(({ state, termId }) => UNFINISHED.includes(state) && isMeant(termId)).length;
  return count > 0 ? [t('extra.ending.transfers', { name, count })] : [];
}
