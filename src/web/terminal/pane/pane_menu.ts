import type { MenuItem } from '../../widgets/menus/menu_items';
import { findSite, SITE_MENU } from '../../widgets/menus/site_menu';
import { splitItems } from '../layout/split_items';
import type { ShellTerminal } from '../session/shell_terminal';

interface SplitChoices {
  canSplitRight: boolean;
  canSplitDown: boolean;
  canClose: boolean;
  /** Some text is selected. */
  hasSelection: boolean;
}

/** The whole menu while the server refuses the login: nothing else makes sense then. */
export const REFUSED_MENU: MenuItem[] = [
  { value: 'reconnection', labelKey: 'word.reconnect', image: 'icon-reconnection.png' },
];

/** The menu of a terminal on a server. */
export function paneMenu(choices: SplitChoices): MenuItem[] {
  const { canSplitRight, canSplitDown, canClose } = choices;
  const disabled = !choices.hasSelection;
  return [
    ...SITE_MENU.map((item) => ({ ...item, disabled })),
    { type: 'divider' },
    { value: 'copy', labelKey: 'word.copy', image: 'icon-copy.png', disabled },
    { value: 'paste', labelKey: 'word.paste', image: 'icon-paste.png' },
    { value: 'copy-paste', labelKey: 'rightClick.copyPaste', image: 'icon-copy-paste.png', disabled },
    { value: 'clear', labelKey: 'word.clearScreen', image: 'icon-clear.png' },
    ...REFUSED_MENU,
    { value: 'break', labelKey: 'word.disconnect', image: 'icon-break.png' },
    { type: 'divider' },
    ...splitItems(canSplitRight, canSplitDown),
    { value: 'close-pane', labelKey: 'terminal.split.close', image: 'icon-close.png', disabled: !canClose },
  ];
}

/**
 * Opens the web site that this menu item names, with the selected text; false when the item names no site.
 */
export function openSite(value: string, session: ShellTerminal): boolean {
  const site = findSite(value);
  if (site?.takesText) session.openWithSelection(site.address);
  else if (site) void session.copyAndOpen(site.address);
  return site !== undefined;
}
