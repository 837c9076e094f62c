import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { TransferBatches } from './batches';
import { TransferControl } from './control';
import { SftpTransferHistory } from './history';
import { TransferQueue } from './queue';
import { transferRecord, transferText } from './requests';
import { TransferSources } from './sources';
import type { TransferEvent, Transfers } from './types';

/** The file transfers over SSH. They end with their sessions, which know when to end. */
export const transfers = lazy<Transfers>(() => {
  // One that can't be read is tried again by whoever needs it next.
  const history = lazy((): SftpTransferHistory => {
    const publish = (event: TransferEvent) => {
      sendToPage('sftp_transfer', event);
      if (event.type === 'storage-error') queue.stopAll('SFTP_TRANSFER_WRITE_FAILED');
    };
    return new SftpTransferHistory({
      publish,
      decorate: (task) => control.view(task),
      protectedSources: () => sources.linked(),
    });
  });
  const sources = new TransferSources(history);
  const queue = new TransferQueue(history);
  const batches = new TransferBatches(history, sources, queue);
  const control = new TransferControl(history, sources, queue);

  return {
    resolveSource: async (query) => sources.resolve(query),
    async listSources() {
      sources.verify();
      return history().listSources((sourceId) => sources.connectedTermIds(sourceId));
    },
    async listTasks(query) {
      sources.verify();
      return history().list(transferText(transferRecord(query).sourceId, 36));
    },
    control: (request) => control.control(request),
    controlRunning: (...request) => control.controlRunning(...request),
    remove: (request) => control.remove(request),
    openLocal: (request) => control.openLocal(request),
    remoteLocation: (request) => control.remoteLocation(request),
    prepareRetry: (request) => control.prepareRetry(request),
    retry: (request) => control.retry(request),
    chooseUpload: (...request) => batches.chooseUpload(...request),
    checkUpload: (...request) => batches.checkUpload(...request),
    chooseDownload: (...request) => batches.chooseDownload(...request),
    checkDownload: (...request) => batches.checkDownload(...request),
    upload: (...request) => batches.upload(...request),
    download: (...request) => batches.download(...request),
  };
});
