import type { Component } from 'vue';
import FtpView from './ftp/FtpView.vue';
import type { TextPath } from './locales/paths';
import PanelViewHost from './panels/PanelViewHost.vue';
import type { SettingsSection } from './stores/config';
import Terminal from './terminal/Terminal.vue';
import TerminalListView from './terminal/TerminalListView.vue';
import ToolboxView from './toolbox/ToolboxView.vue';

export type Load = () => Promise<{ default: Component }>;

/** It is fetched when it is first opened, and keeps what is open in it while another one is shown. */
export interface Screen {
  name: 'terminal' | 'ftp' | 'panel' | 'toolbox';
  path: string;
  load: Load;
  title: TextPath;
  /** Its class in `styles/glyphs.css`. */
  glyph: string;
  /** For the title bar: what is open in the screen. */
  tabs: Component;
  /** It has a side pane, which a press on its entry in the navigation folds. */
  hasPane: boolean;
  /** A page of it that starts anew on each visit. */
  subpage?: { name: string; path: string; load: Load };
}

/**
 * The screens that the program has, in the order of the navigation. A screen joins with its record here:
 * router, side navigation, title bar and content offer exactly what stands in it.
 */
export const screens: readonly Screen[] = [
  {
    name: 'terminal',
    path: '/',
    // Nearly every start shows it first, and a file of its own would come 40 ms later.
    load: async () => ({ default: Terminal }),
    title: 'word.terminal',
    glyph: 'icon-terminal',
    tabs: TerminalListView,
    hasPane: true,
  },
  {
    name: 'ftp',
    path: '/ftp',
    load: () => import('./ftp/FTP.vue'),
    title: 'header.ftp',
    glyph: 'icon-ftp',
    tabs: FtpView,
    hasPane: true,
  },
  {
    name: 'panel',
    path: '/panel',
    load: () => import('./panels/Panel.vue'),
    title: 'word.panel',
    glyph: 'icon-panel',
    tabs: PanelViewHost,
    hasPane: false,
    subpage: { name: 'panelNo', path: '/panel-no', load: () => import('./panels/PanelRouteView.vue') },
  },
  {
    name: 'toolbox',
    path: '/toolbox',
    load: () => import('./toolbox/Toolbox.vue'),
    title: 'header.command',
    glyph: 'icon-box',
    tabs: ToolboxView,
    hasPane: true,
  },
];

/** The agent: a panel beside every screen, and a screen of its own when given `pageMode`. */
export const agentPanel: { load: Load } = { load: () => import('./agent/AiAgentPanel.vue') };

/** The sections of the settings dialog. One joins with its line here. */
export const settingsSections: Record<SettingsSection, Load> = {
  account: () => import('./settings/account/AccountSettings.vue'),
  system: () => import('./settings/SystemSettings.vue'),
  localWorkspace: () => import('./settings/local/LocalWorkspaceSettings.vue'),
  settings: () => import('./settings/SecuritySettings.vue'),
  agentPool: () => import('./proxies/AgentPool.vue'),
  shortcuts: () => import('./settings/shortcuts/ShortcutSettings.vue'),
  theme: () => import('./settings/AppearanceSettings.vue'),
  update: () => import('./settings/update/UpdateSettings.vue'),
};
