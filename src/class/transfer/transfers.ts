import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { TransferBatches } from './batches';
import { TransferControl } from './control';
import { readTransfersAhead, TransferHistory } from './history';
import { TransferQueue } from './queue';
import { TransferRetries } from './retries';
import { TransferSources } from './sources';
import type { TransferEvent } from './types';

/** The file transfers over SSH and FTP. They end with their sessions, so nothing else has to close them. */
export const transfers = lazy(() => {
  let isOpen = false;
  // A history that can't be read is opened again at the next request.
  const history = lazy((): TransferHistory => {
    isOpen = true;
    const publish = (event: TransferEvent) => {
      sendToPage('sftp_transfer', event);
      if (event.type === 'storage-error') queue.stopAll('SFTP_TRANSFER_WRITE_FAILED');
      if (event.type === 'removed') queue.forget(event.taskId);
    };
    return new TransferHistory({
      publish,
      decorate: (task) => control.view(task),
      protectedSources: () => sources.linked(),
    });
  });
  const sources = new TransferSources(history);
  const queue = new TransferQueue(history, (transfer) => void retries.goOn(transfer));
  const batches = new TransferBatches(sources, queue);
  const control = new TransferControl(history, sources, queue);
  const retries = new TransferRetries(history, sources, queue, (task) => control.view(task));

  /** Reads the history soon after the start, so that the first look at the list takes little time. */
  const readAhead = async () => {
    if (!isOpen) await readTransfersAhead();
  };

  return { sources, queue, batches, control, retries, readAhead };
});
