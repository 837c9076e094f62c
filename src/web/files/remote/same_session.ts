import { t } from '../../locales';
import { showErrorToast } from '../../widgets/toasts';

/**
 * Belongs between a question or a wait and what is then done with a server's files: another session may have taken the
 * pane since they were chosen, and lead to another server. The person is told so.
 */
export function isSameSession(chosenIn: string, sessionId: string): boolean {
  if (chosenIn === sessionId) return true;
  showErrorToast(t('sftp.sessionChanged'));
  return false;
}
