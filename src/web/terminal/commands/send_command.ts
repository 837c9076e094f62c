import { t } from '../../locales';
import { CommandScope } from '../../stores/terminal_command';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import type { PaneHandle } from '../pane/pane_handle';
import { type CommandRequest, selectCommandTargetPanes } from './command_targets';

/**
 * Sends a command to the terminals that it is for, on servers or on this machine, and tells the person which
 * of them got it, and where it has yet to run.
 */
export async function sendCommand(command: string, request: CommandRequest): Promise<void> {
  const { panes, leftOut } = await leaveOutEditor(request);
  const fates = await Promise.all(panes.map((pane) => pane.writeXterm(command)));
  const total = panes.length;
  const sent = fates.filter((fate) => fate !== 'refused').length;
  if (sent === 0) {
    showErrorToast(t('localWorkspace.terminal.noCommandTarget'));
    return;
  }
  const waiting = panes.filter((_, at) => fates[at] === 'waiting');
  const news: string[] = [];
  if (sent < total) news.push(t('localWorkspace.terminal.commandPartial', { sent, total }));
  else if (leftOut.length > 0)
    news.push(t('extra.terminal.leftOut', { count: sent, names: namesOf(leftOut) }));
  else if (total > 1) news.push(t('localWorkspace.terminal.commandSent', { count: sent }));
  // Somebody who sends a command to a single terminal sees there what it waits for.
  const tellsWaiting = waiting.length > 0 && news.length > 0;
  if (tellsWaiting) news.push(t('extra.terminal.commandWaits', { names: namesOf(waiting) }));
  const isWhole = sent === total && leftOut.length === 0 && !tellsWaiting;
  if (news.length > 0) (isWhole ? showSuccessToast : showErrorToast)(news.join('\n'));
}

/**
 * The terminals for a command. When it is for several, an editor in front doesn't get it either: it would take
 * the command for text or keys.
 */
async function leaveOutEditor(request: CommandRequest): Promise<ReturnType<typeof selectCommandTargetPanes>> {
  const { panes, leftOut } = selectCommandTargetPanes(request);
  const front = panes.find(({ paneId }) => paneId === request.activePaneId);
  const isAlone = request.scope === CommandScope.pane || panes.length + leftOut.length === 1;
  if (!front || isAlone || !(await front.takesLinesAsText())) return { panes, leftOut };
  return { panes: panes.filter((pane) => pane !== front), leftOut: [front, ...leftOut] };
}

/** The names of the panes, each one once: all panes of a server have its name. */
const namesOf = (panes: PaneHandle[]) => [...new Set(panes.map((pane) => pane.name()))].join(', ');
