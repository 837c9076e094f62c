import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { followOnServer } from '../storage/server_drafts';
import {
  executeSftpClipboardTransaction,
  type SftpClipboardTransactionError,
  type TransactionItem,
} from './clipboard_transaction';
import { transactionAdapter } from './transaction_adapter';

/** Copies or moves one path within a server. The signal ends a copy that runs. */
export async function placeEntry(
  files: RemoteFiles,
  server: OpenServer,
  item: TransactionItem,
  signal?: AbortSignal,
): Promise<void> {
  await using adapter = transactionAdapter(files, server, item.operation, signal);
  const { operation, sourcePath, targetPath } = item;
  const follow = async () => {
    if (operation === 'cut') await followOnServer(server.place, sourcePath, targetPath);
  };
  try {
    await executeSftpClipboardTransaction(item, adapter);
  } catch (error) {
    if ((error as SftpClipboardTransactionError).targetCommitted) await follow();
    throw error;
  }
  await follow();
}
