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
] as const;

/** The program's transfers to and from servers, when it has all that showing and steering them takes. */
export function transferCalls(): Window['sftp'] | undefined {
  const { sftp, sftp_transfer_callbacks: events }: Partial<Window> = window;
  const isComplete = events && TRANSFER_METHODS.every((method) => typeof sftp?.[method] === 'function');
  return isComplete ? sftp : undefined;
}
