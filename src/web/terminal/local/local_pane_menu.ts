import type { MenuItem } from '../../widgets/menus/menu_items';
import { splitItems } from '../layout/split_items';

interface LocalPaneChoices {
  /** The shell takes input. */
  ready: boolean;
  /** A shell runs, or is starting. */
  active: boolean;
  opening: boolean;
  /** Another action is under way that must end first. */
  blocked: boolean;
  /** The last close failed, and only a forced one helps now. */
  closeFailed: boolean;
  canSplitRight: boolean;
  canSplitDown: boolean;
  /** The tab has other panes. */
  canDetach: boolean;
  canClose: boolean;
  /** Some text is selected. */
  hasSelection: boolean;
}

/** The menu of a terminal on this machine. */
export function localPaneMenu(choices: LocalPaneChoices): MenuItem[] {
  const { ready, active, opening, blocked, closeFailed, canDetach } = choices;
  const items: (MenuItem | false)[] = [
    { value: 'copy', labelKey: 'word.copy', image: 'icon-copy.png', disabled: !choices.hasSelection },
    { value: 'paste', labelKey: 'word.paste', image: 'icon-paste.png', disabled: !ready },
    { value: 'clear', labelKey: 'word.clearScreen', image: 'icon-clear.png' },
    { type: 'divider' },
    {
      value: 'restart',
      labelKey: 'word.restart',
      image: 'icon-reconnection.png',
      disabled: blocked || opening || closeFailed,
    },
    {
      value: 'disconnect',
      labelKey: opening ? 'localWorkspace.terminal.cancelStart' : 'word.disconnect',
      image: 'icon-break.png',
      disabled: blocked || !active,
    },
    closeFailed && {
      value: 'force-close',
      labelKey: 'localWorkspace.terminal.forceClose',
      image: 'icon-del.png',
      disabled: blocked,
    },
    { type: 'divider' },
    ...splitItems(!blocked && choices.canSplitRight, !blocked && choices.canSplitDown),
    canDetach && { value: 'detach', labelKey: 'terminal.tabs.detachPane', disabled: blocked },
    {
      value: 'close-pane',
      labelKey: canDetach ? 'terminal.split.close' : 'word.closeTab',
      image: 'icon-close.png',
      disabled: blocked || !choices.canClose,
    },
  ];
  return items.filter((item) => item !== false);
}
