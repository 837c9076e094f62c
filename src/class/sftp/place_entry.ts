import { posix } from 'node:path';
import { say, sayAll } from '../../common/say';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { followOnServer } from '../storage/server_drafts';
import {
  executeSftpClipboardTransaction,
  type SftpClipboardTransactionError,
  type TransactionItem,
} from './clipboard_transaction';
import { transactionAdapter } from './transaction_adapter';

/** A message names so many paths, since more would hide the rest of it. */
const NAMED_PATHS = 5;

/**
 * Copies or moves one path within a server. The signal ends a copy that runs. Gives a message about what is
 * missing; the empty text when all is there.
 */
export async function placeEntry(
  files: RemoteFiles,
  server: OpenServer,
  item: TransactionItem,
  signal?: AbortSignal,
): Promise<string> {
  await using adapter = transactionAdapter(files, server, item.operation, signal);
  const { operation, sourcePath, targetPath } = item;
  const isCut = operation === 'cut';
  const follow = async () => {
    if (!isCut) return;
    await followOnServer(server.place, sourcePath, targetPath);
    for (const file of adapter.kept) {
      await followOnServer(server.place, posix.join(targetPath, file), posix.join(sourcePath, file));
    }
  };
  try {
    const { unread } = await executeSftpClipboardTransaction(item, adapter);
    await follow();
    const inTarget = (file: string) => posix.join(targetPath, file);
    const changed = adapter.changed.map(inTarget);
    const closed = adapter.kept.filter((file) => !adapter.changed.includes(file)).map(inTarget);
    const told = [
      unread.length > 0 && say('PASTED_BUT_UNREAD', { paths: firstOf(unread) }),
      closed.length > 0 &&
        say(isCut ? 'MOVED_BUT_PROTECTED' : 'PASTED_BUT_PROTECTED', { paths: firstOf(closed) }),
      changed.length > 0 &&
        say(isCut ? 'MOVED_BUT_CHANGED' : 'PASTED_BUT_CHANGED', { paths: firstOf(changed) }),
    ];
    return sayAll(told.filter((one) => one !== false));
  } catch (error) {
    if ((error as SftpClipboardTransactionError).targetCommitted) await follow();
    throw error;
  }
}

const firstOf = (paths: string[]) =>
  sayAll(paths.slice(0, NAMED_PATHS)) + (paths.length > NAMED_PATHS ? ' …' : '');
