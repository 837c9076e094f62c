import type { ServiceResult } from '../../../types/service_result';
import { t } from '../../locales';

const UNFINISHED = ['queued', 'running', 'paused'];

/** The unfinished transfers that end with one file session on a server, as texts for a question. */
export async function unfinishedIn(termId: string, name: string, connectionKey: string): Promise<string[]> {
  if (!termId) return [];
  const isMeant: IsMeant = (one) => one === termId;
  const source = await window.sftp.resolveTransferSource({ connectionKey });
  // A saved server that was deleted or changed since no longer leads to its own transfers.
  if (!source.ok) return unfinishedWithAll(isMeant, name);
  if (!source.data) return [];
  const { sourceId } = source.data;
  return nameUnfinished(name, await window.sftp.listTransferTasks({ sourceId }), isMeant);
}

/**
 * The unfinished transfers that end with the program, on this machine and in all sessions, as texts for a
 * question.
 */
export async function unfinishedTransfers(): Promise<string[]> {
  const names = await Promise.all([
    window.localTransfer.list().then((list) => nameUnfinished(t('word.localTerminal'), list)),
    unfinishedWithAll(Boolean),
  ]);
  return names.flat();
}

/** Looks through the transfers with all servers, and calls each server by its own name or the given one. */
async function unfinishedWithAll(isMeant: IsMeant, name?: string): Promise<string[]> {
  const sources = await window.sftp.listTransferSources();
  if (!sources.ok) return name ? [t('extra.ending.unknown', { name })] : [];
  const names = sources.data.sources.map(async ({ sourceId, label }) =>
    nameUnfinished(name ?? label, await window.sftp.listTransferTasks({ sourceId }), isMeant),
  );
  return (await Promise.all(names)).flat();
}

/** Whether a transfer is asked about, by the file session that it runs in. */
type IsMeant = (termId: string | null | undefined) => boolean;
type TaskList = ServiceResult<{ tasks: { state: string; termId?: string | null }[] }>;

/**
 * Counts the unfinished transfers in a list. If the list can't be read, the text says that there may be some.
 */
function nameUnfinished(name: string, list: TaskList, isMeant: IsMeant = () => true): string[] {
  if (!list.ok) return [t('extra.ending.unknown', { name })];
  const { tasks } = list.data;
  const count = tasks.filter(({ state, termId }) => UNFINISHED.includes(state) && isMeant(termId)).length;
  return count > 0 ? [t('extra.ending.transfers', { name, count })] : [];
}
