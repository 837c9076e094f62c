import { t } from '../../locales';
import { type ClosingScope, closeParts, type OpenPart, THIS_MACHINE } from '../../open_parts';
import { askToConfirm } from '../../widgets/dialogs/confirm_dialog';

/**
 * Closes everything of this machine, or some tabs or a pane of it; true when it may go off the page. Asks where
 * programs still run.
 */
export function requestLocalWorkspaceClose(scope: Omit<ClosingScope, 'resourceKey'> = {}): Promise<boolean> {
  const error = 'localWorkspace.errors.LOCAL_INTERNAL_ERROR';
  return closeParts(
    { ...scope, resourceKey: THIS_MACHINE },
    { mayEnd: mayEndPrograms, errors: { failed: error, held: error } },
  );
}

async function mayEndPrograms(parts: OpenPart[]): Promise<boolean> {
  if (!parts.some((part) => part.isBusy?.())) return true;
  const shells = parts.filter((part) => part.isBusy);
  const names = [...new Set(shells.map(({ name = '' }) => name))].join(', ');
  const count = shells.length;
  const txt =
    count === 1
      ? t('localWorkspace.terminal.confirmPaneClose', { name: names })
      : t('localWorkspace.terminal.confirmTabsClose', { names, count });
  return askToConfirm({ txt });
}
