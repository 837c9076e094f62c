import type { Component } from 'vue';
import OpenFtpTabs from './ftp/OpenFtpTabs.vue';
import type { TextPath } from './locales/paths';
import OpenConsoleTabs from './panels/OpenConsoleTabs.vue';
import type { SettingsSection } from './stores/config';
import OpenServerTabs from './terminal/OpenServerTabs.vue';
import Terminal from './terminal/Terminal.vue';
import OpenToolTabs from './toolbox/OpenToolTabs.vue';

export type Load = () => Promise<{ default: Component }>;

/**
 * A screen of the program. It is loaded when first opened, and keeps its state while another one is shown.
 */
export interface Screen {
  name: 'terminal' | 'ftp' | 'panel' | 'toolbox';
  path: string;
  load: Load;
  title: TextPath;
  /** The screen's class in `styles/glyphs.css`. */
  glyph: string;
  /** The tabs in the title bar for everything that is open in the screen. */
  tabs: Component;
  /** Whether the screen has a side pane. A click on its entry in the navigation folds the pane. */
  hasPane: boolean;
  /** A page within the screen that starts anew on each visit. */
  subpage?: { name: string; path: string; load: Load };
}

/**
 * All screens of the program, in the order of the navigation. To add one, add its record here: router,
 * navigation and title bar use this list.
 */
export const screens: readonly Screen[] = [
  {
    name: 'terminal',
    path: '/',
    // Part of the main file, since nearly every start shows this screen first. A file of its own would take
    // 40 ms longer.
    load: async () => ({ default: Terminal }),
    title: 'word.terminal',
    glyph: 'icon-terminal',
    tabs: OpenServerTabs,
    hasPane: true,
  },
  {
    name: 'ftp',
    path: '/ftp',
    load: () => import('./ftp/FTP.vue'),
    title: 'header.ftp',
    glyph: 'icon-ftp',
    tabs: OpenFtpTabs,
    hasPane: true,
  },
  {
    name: 'panel',
    path: '/panel',
    load: () => import('./panels/Panel.vue'),
    title: 'word.panel',
    glyph: 'icon-panel',
    tabs: OpenConsoleTabs,
    hasPane: false,
    subpage: { name: 'panelNo', path: '/panel-no', load: () => import('./panels/PanelRouteView.vue') },
  },
  {
    name: 'toolbox',
    path: '/toolbox',
    load: () => import('./toolbox/Toolbox.vue'),
    title: 'header.command',
    glyph: 'icon-box',
    tabs: OpenToolTabs,
    hasPane: true,
  },
];

/** The agent's panel, which can stand beside every screen. With `pageMode`, it is a screen of its own. */
export const agentPanel: { load: Load } = { load: () => import('./agent/AiAgentPanel.vue') };

/** The sections of the settings dialog. To add one, add its line here. */
export const settingsSections: Record<SettingsSection, Load> = {
  account: () => import('./settings/account/AccountSettings.vue'),
  system: () => import('./settings/SystemSettings.vue'),
  localWorkspace: () => import('./settings/local/LocalWorkspaceSettings.vue'),
  settings: () => import('./settings/SecuritySettings.vue'),
  agentPool: () => import('./proxies/ProxyList.vue'),
  shortcuts: () => import('./settings/shortcuts/ShortcutSettings.vue'),
  theme: () => import('./settings/AppearanceSettings.vue'),
  update: () => import('./settings/update/UpdateSettings.vue'),
};
