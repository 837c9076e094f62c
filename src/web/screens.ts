import type { Component } from 'vue';
import type { SettingsSection } from './stores/config';

export type Load = () => Promise<{ default: Component }>;

/**
 * The screens that the program has. A screen joins with one line here; router, side navigation and title
 * bar offer exactly what stands here, and fetch each screen when it is first opened.
 */
export const screens: Partial<Record<'terminal' | 'ftp' | 'panel' | 'panelNo' | 'toolbox', Load>> = {
  terminal: () => import('./terminal/Terminal.vue'),
  toolbox: () => import('./toolbox/Toolbox.vue'),
};

/** The agent: a panel beside every screen, and a screen of its own when given `pageMode`. */
export const agentPanel = { load: undefined as Load | undefined };

/** The sections of the settings dialog, in the same way. */
export const settingsSections: Partial<Record<SettingsSection, Load>> = {
  agentPool: () => import('./proxies/AgentPool.vue'),
  theme: () => import('./settings/AppearanceSettings.vue'),
};
