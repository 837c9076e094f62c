import { say } from '../../common/say';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { followOnServer } from '../storage/server_drafts';
import {
  executeSftpClipboardTransaction,
  type SftpClipboardTransactionError,
  type TransactionItem,
} from './clipboard_transaction';
import { transactionAdapter } from './transaction_adapter';

/** More of them would hide the rest. */
const NAMED_PATHS = 5;

/** Copies or moves one path within a server. The signal ends a copy that runs. Gives what to tell of one that isn't whole. */
export async function placeEntry(
  files: RemoteFiles,
  server: OpenServer,
  item: TransactionItem,
  signal?: AbortSignal,
): Promise<string> {
  await using adapter = transactionAdapter(files, server, item.operation, signal);
  const { operation, sourcePath, targetPath } = item;
  const follow = async () => {
    if (operation === 'cut') await followOnServer(server.place, sourcePath, targetPath);
  };
  try {
    const { unread } = await executeSftpClipboardTransaction(item, adapter);
    await follow();
    const told = [
      unread.length > 0 && say('PASTED_BUT_UNREAD', { paths: firstOf(unread) }),
      adapter.kept.length > 0 && say('PASTED_BUT_PROTECTED', { paths: firstOf(adapter.kept) }),
    ];
    return told.filter(Boolean).join('；');
  } catch (error) {
    if ((error as SftpClipboardTransactionError).targetCommitted) await follow();
    throw error;
  }
}

const firstOf = (paths: string[]) =>
  paths.slice(0, NAMED_PATHS).join('；') + (paths.length > NAMED_PATHS ? ' …' : '');
