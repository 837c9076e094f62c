import { type ClosingScope, closeParts } from '../open_parts';

/**
 * Closes a server, or some tabs or a pane of it, after asking about unfinished work; true when everything
 * there has closed. With `reconnect`, texts that are open in its files stay open, saved or not.
 */
export function closeOnServer(scope: ClosingScope, mode: 'close' | 'reconnect' = 'close'): Promise<boolean> {
  const error = 'sftpTransfer.closeConnectionError';
  return closeParts(scope, {
    keepsTexts: mode === 'reconnect',
    errors: { failed: error, stuck: error, held: 'sftpFiles.closeError' },
  });
}
