import { t } from '../../locales';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { type CommandRequest, selectCommandTargetPanes } from './command_targets';

/**
 * Sends a command to the terminals that it is for, on servers or on this machine, and tells the person which
 * of them got it.
 */
export async function sendCommand(command: string, request: CommandRequest): Promise<void> {
  const { panes, leftOut } = selectCommandTargetPanes(request);
  const answers = await Promise.all(panes.map((pane) => pane.writeXterm(command)));
  const total = panes.length;
  const sent = answers.filter(Boolean).length;
  const names = leftOut.map((pane) => pane.name()).join(', ');
  if (sent === 0) showErrorToast(t('localWorkspace.terminal.noCommandTarget'));
  else if (sent < total) showErrorToast(t('localWorkspace.terminal.commandPartial', { sent, total }));
  else if (names) showErrorToast(t('extra.terminal.leftOut', { count: sent, names }));
  else if (total > 1) showSuccessToast(t('localWorkspace.terminal.commandSent', { count: sent }));
}
