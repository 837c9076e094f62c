import { type Component, defineAsyncComponent } from 'vue';
import type { TextPath } from '../locales/paths';
import type { ToolboxFeature } from '../stores/app';

export interface Tool {
  key: ToolboxFeature;
  /** The tool's icon, as a `kind` of `ToolboxFeatureIcon`. */
  icon: string;
  title: TextPath;
  /** What the tool is good for. */
  text: TextPath;
  view: Component;
}

/** The tools that belong to no single server. To add one, add its record here. */
export const TOOLS: readonly Tool[] = [
  {
    key: 'login',
    icon: 'credential',
    title: 'setting.login.title',
    text: 'toolbox.empty.feature1',
    view: defineAsyncComponent(() => import('../credentials/LoginCredentials.vue')),
  },
  {
    key: 'command',
    icon: 'command',
    title: 'terminal.commandPane.commonCommand',
    text: 'toolbox.empty.feature2',
    view: defineAsyncComponent(() => import('../commands/CommandList.vue')),
  },
  {
    key: 'aiAgent',
    icon: 'agent',
    title: 'aiAgentPanel.title',
    text: 'toolbox.empty.feature3',
    view: defineAsyncComponent(() => import('../ai/AiSettingsPage.vue')),
  },
];
