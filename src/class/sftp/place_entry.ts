import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { followOnServer } from '../storage/server_drafts';
import { executeSftpClipboardTransaction, type TransactionItem } from './clipboard_transaction';
import { transactionAdapter } from './transaction_adapter';

/** Copies or moves one path within a server. The signal ends a copy that runs. */
export async function placeEntry(
  files: RemoteFiles,
  server: OpenServer,
  item: TransactionItem,
  signal?: AbortSignal,
): Promise<void> {
  await using adapter = transactionAdapter(files, server, item.operation, signal);
  const { sourceRemoved } = await executeSftpClipboardTransaction(item, adapter);
  if (sourceRemoved) await followOnServer(server.place, item.sourcePath, item.targetPath);
}
