/*
 * Builds the two menus that work outside the page: the application menu, as plain data for the
 * caller to install, and the tray icon with its short menu, created through the shell. An item
 * either runs a function that the caller passed in, or names a role and leaves the action to the
 * shell. The labels are looked up with say() when a menu is built, and are fixed texts from then
 * on.
 */
import { join } from 'node:path';
import { say } from '../common/say';
import type { MenuItem, Shell, ShellTray } from '../shell/types';

export interface MenuActions {
  show: () => void;
  exit: () => void;
}

/** The menu has no reload, developer tools or zoom, since this is a program's window and not a browser's. */
export function applicationMenu(platform: string, exit: () => void): MenuItem[] | null {
  if (platform === 'linux') {
    return [
      { label: say('MENU_FILE'), submenu: [{ label: say('MENU_QUIT'), accelerator: 'Ctrl+Q', click: exit }] },
    ];
  }
  // A platform such as win32 gets null and not an empty list, so a caller must handle both
  // results.
  if (platform !== 'darwin') return null;
  return [
    {
      label: say('PROGRAM_NAME'),
      submenu: [{ label: say('MENU_QUIT'), accelerator: 'Command+Q', click: exit }],
    },
    {
      label: say('MENU_EDIT'),
      submenu: [
        { role: 'undo', label: say('MENU_UNDO') },
        { role: 'redo', label: say('MENU_REDO') },
        { role: 'separator' },
        { role: 'cut', label: say('MENU_CUT') },
        { role: 'copy', label: say('MENU_COPY') },
        { role: 'paste', label: say('MENU_PASTE') },
        { role: 'delete', label: say('MENU_DELETE') },
        { role: 'selectAll', label: say('MENU_SELECT_ALL') },
      ],
    },
    { label: say('MENU_VIEW'), submenu: [{ role: 'toggleFullScreen', label: say('MENU_FULL_SCREEN') }] },
    {
      label: say('MENU_WINDOW'),
      role: 'windowMenu',
      submenu: [
        { role: 'minimize', label: say('MENU_MINIMIZE') },
        { role: 'zoom', label: say('MENU_ZOOM') },
        { role: 'close', label: say('MENU_CLOSE_WINDOW') },
        { role: 'separator' },
        { role: 'front', label: say('MENU_TO_FRONT') },
        { role: 'separator' },
        { role: 'about', label: say('MENU_ABOUT') },
      ],
    },
  ];
}

export async function createTray(shell: Shell, { show, exit }: MenuActions): Promise<ShellTray> {
  const { platform, resourcesPath } = shell.facts;
  const isMac = platform === 'darwin';
  const tray = await shell.createTray({
    picture: join(resourcesPath, isMac ? 'tray.png' : 'tray_win.png'),
    tooltip: say('PROGRAM_NAME'),
    menu: [
      { label: say('MENU_SHOW'), click: show },
      { label: say('MENU_QUIT'), click: exit },
    ],
  });
  // One click on the icon shows the window on macOS, and elsewhere it takes two. This is the same
  // action as the first menu item.
  tray.on(isMac ? 'click' : 'double-click', show);
  return tray;
}
