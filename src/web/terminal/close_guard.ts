import { type ClosingScope, closeParts } from '../open_parts';

/**
 * Asked before a server, or some tabs or a pane of it, go away: true when everything there has closed. File sessions
 * that only reconnect leave unsaved texts alone.
 */
export function closeOnServer(scope: ClosingScope, mode: 'close' | 'reconnect' = 'close'): Promise<boolean> {
  const error = 'sftpTransfer.closeConnectionError';
  return closeParts(scope, {
    keepsTexts: mode === 'reconnect',
    errors: { failed: error, stuck: error, held: 'sftpFiles.closeError' },
  });
}
