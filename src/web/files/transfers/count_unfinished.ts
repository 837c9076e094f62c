import { countBusyOnServers } from '../../open_parts';

const UNFINISHED = ['queued', 'running', 'paused'];

/** The transfers of any kind that the end of the program would interrupt. What can't be read doesn't count. */
export async function countUnfinishedTransfers(): Promise<number> {
  const sources = await window.sftp.listTransferSources();
  const lists = await Promise.all([
    window.localTransfer.list(),
    ...(sources.ok ? sources.data.sources : []).map(({ sourceId }) =>
      window.sftp.listTransferTasks({ sourceId }),
    ),
  ]);
  const states = lists.flatMap((list) => (list.ok ? list.data.tasks.map(({ state }) => state) : []));
  return countBusyOnServers() + states.filter((state) => UNFINISHED.includes(state)).length;
}
