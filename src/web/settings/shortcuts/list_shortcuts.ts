import type { ShortcutAction } from '../../../rules/shortcuts_registry';
import { hasText, t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import type { Shortcuts } from '../../shortcut_resolver';
import { searchFor } from '../../widgets/lists/text_search';
import { keyCaps } from './key_caps';

export interface ListedShortcut {
  action: ShortcutAction;
  title: string;
  text: string;
  /** The labels on the shortcut's keys; empty if there is no shortcut. */
  caps: string[];
  /** Whether the person has changed or removed the shortcut. */
  isChanged: boolean;
}

/** Texts that also appear on buttons and in menus, or that several shortcuts share. */
const SHARED_TEXTS: Record<string, TextPath> = {
  'tab.close.title': 'word.closeTab',
  'pane.splitRight.title': 'word.splitRight',
  'pane.splitDown.title': 'word.splitDown',
  'pane.splitRight.desc': 'setting.shortcuts.splitLimits',
  'pane.splitDown.desc': 'setting.shortcuts.splitLimits',
  'pane.focusLeft.desc': 'setting.shortcuts.nearestPane',
  'pane.focusRight.desc': 'setting.shortcuts.nearestPane',
  'pane.focusUp.desc': 'setting.shortcuts.nearestPane',
  'pane.focusDown.desc': 'setting.shortcuts.nearestPane',
  'session.copy.title': 'word.copy',
  'session.paste.title': 'word.paste',
  'session.selectAll.title': 'word.selectAll',
  'session.clear.title': 'word.clearScreen',
  'session.reconnect.title': 'word.reconnect',
};

const GROUPS = ['window', 'tab', 'pane', 'session', 'view'] as const;

export function shortcutTitle(actionId: string): string {
  return actionText(actionId, 'title');
}

function actionText(actionId: string, part: 'title' | 'desc'): string {
  const path = SHARED_TEXTS[`${actionId}.${part}`] ?? `setting.shortcuts.actions.${actionId}.${part}`;
  return hasText(path) ? t(path) : actionId;
}

/**
 * The groups of shortcuts whose texts contain these words, or whose keys stand side by side as they do here:
 * "Shift A" isn't Ctrl+Shift+Tab.
 */
export function listShortcuts({ registry, resolved, overrides, platform }: Shortcuts, words: string) {
  const all = registry.map((action): ListedShortcut => {
    const binding = resolved[action.id];
    return {
      action,
      title: shortcutTitle(action.id),
      text: actionText(action.id, 'desc'),
      caps: binding ? keyCaps(binding, platform) : [],
      isChanged: Object.hasOwn(overrides, action.id),
    };
  });
  const holds = searchFor(words);
  const keys = words.trim().toLowerCase();
  const found = all.filter(
    ({ title, text, caps }) => holds(`${title} ${text}`) || caps.join(' ').toLowerCase().includes(keys),
  );
  return GROUPS.map((name) => ({
    name,
    shortcuts: found.filter(({ action }) => action.group === name),
  })).filter(({ shortcuts }) => shortcuts.length > 0);
}
