import { join } from 'node:path';
import type { MenuItem, Shell, ShellTray } from '../shell/types';

export interface MenuActions {
  show: () => void;
  exit: () => void;
}

/** No menu offers reload, developer tools or zoom: the window is a program's, not a browser's. */
export function applicationMenu(platform: string, exit: () => void): MenuItem[] | null {
  if (platform === 'linux') {
    return [{ label: '文件', submenu: [{ label: '退出', accelerator: 'Ctrl+Q', click: exit }] }];
  }
  if (platform !== 'darwin') return null;
  return [
    { label: 'Kelvo终端', submenu: [{ label: '退出', accelerator: 'Command+Q', click: exit }] },
    {
      label: '编辑',
      submenu: [
        { role: 'undo', label: '撤销' },
        { role: 'redo', label: '重做' },
        { role: 'separator' },
        { role: 'cut', label: '剪切' },
        { role: 'copy', label: '复制' },
        { role: 'paste', label: '粘贴' },
        { role: 'delete', label: '删除' },
        { role: 'selectAll', label: '全选' },
      ],
    },
    { label: '视图', submenu: [{ role: 'toggleFullScreen', label: '切换全屏' }] },
    {
      label: '窗口',
      role: 'windowMenu',
      submenu: [
        { role: 'minimize', label: '最小化' },
        { role: 'zoom', label: '缩放' },
        { role: 'close', label: '关闭窗口' },
        { role: 'separator' },
        { role: 'front', label: '置于最前' },
        { role: 'separator' },
        { role: 'about', label: '关于' },
      ],
    },
  ];
}

export async function createTray(shell: Shell, { show, exit }: MenuActions): Promise<ShellTray> {
  const { platform, resourcesPath } = shell.facts;
  const isMac = platform === 'darwin';
  const tray = await shell.createTray({
    picture: join(resourcesPath, isMac ? 'tray.png' : 'tray_win.png'),
    tooltip: 'Kelvo终端',
    menu: [
      { label: '显示', click: show },
      { label: '退出', click: exit },
    ],
  });
  tray.on(isMac ? 'click' : 'double-click', show);
  return tray;
}
