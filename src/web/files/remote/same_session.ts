import { t } from '../../locales';
import { showErrorToast } from '../../widgets/toasts';

/**
 * Whether files that were chosen in one session can still be worked on. Call this after each question or
 * wait: another session may have taken the pane since, and lead to another server. The person is then told.
 */
export function isSameSession(chosenIn: string, sessionId: string): boolean {
  if (chosenIn === sessionId) return true;
  showErrorToast(t('sftp.sessionChanged'));
  return false;
}
