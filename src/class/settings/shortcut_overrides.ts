/** The shortcuts that the person has changed on this platform. */
import { requireHandle } from '../../common/common';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { isPlainRecord } from '../../rules/records';
import {
  findAction,
  getShadowedUse,
  normalize,
  type ResolvedShortcuts,
  resolve,
  SHORTCUT_ACTIONS,
  type ShortcutAction,
  type ShortcutOverrides,
  type ShortcutRejection,
  validate,
} from '../../rules/shortcuts_registry';
import { writeSetting } from './app_settings';
import { requirePlatform } from './platform';

export interface Shortcuts {
  platform: string;
  registry: readonly ShortcutAction[];
  overrides: ShortcutOverrides;
  resolved: ResolvedShortcuts;
}

export function getShortcuts(): Shortcuts {
  const platform = requirePlatform();
  const overrides = readOverrides();
  return { platform, registry: SHORTCUT_ACTIONS, overrides, resolved: resolve(platform, overrides) };
}

/** Sets a shortcut. If the shell in a terminal can no longer get that key, gives its meaning there. */
export function setShortcut(actionId: string, binding: string | null): { shadowed: string | null } {
  const platform = requirePlatform();
  const overrides = readOverrides();
  const rejection = validate(actionId, binding, platform, overrides);
  if (rejection) throw new CodedError(detailOf(rejection), rejection.reason);
  const chosen = binding === null ? null : normalize(binding);
  // A shortcut that equals the default isn't stored, so that it follows a later change of the default.
  if (chosen !== null && chosen === findAction(actionId)?.defaults[platform]) delete overrides[actionId];
  else overrides[actionId] = chosen;
  writeSetting(overridesKey(), overrides, [actionId]);
  const shadowed = getShadowedUse(chosen);
  return { shadowed: shadowed && say(shadowed) };
}

function detailOf(rejection: ShortcutRejection): string {
  if (rejection.reason === 'reserved') return say(rejection.use);
  return rejection.reason === 'conflict' ? rejection.holder : rejection.reason;
}

export function resetShortcut(actionId: string): void {
  if (!findAction(actionId)) throw new CodedError(say('SHORTCUT_ACTION_UNKNOWN'), 'unknown-action');
  const overrides = readOverrides();
  if (!Object.hasOwn(overrides, actionId)) return;
  delete overrides[actionId];
  writeSetting(overridesKey(), overrides, [actionId]);
}

/**
 * Removes all changes. Even an empty table is written again, so that the person's other devices reset theirs.
 */
export function resetAllShortcuts(): void {
  const names = [...SHORTCUT_ACTIONS.map(({ id }) => id), ...Object.keys(readOverrides())];
  writeSetting(overridesKey(), {}, [...new Set(names)]);
}

const overridesKey = () => `app.shortcuts.overrides.${requirePlatform()}`;

/**
 * A copy of the stored table. If there is none, it is created first, since only settings that exist can be
 * written.
 */
function readOverrides(): Record<string, unknown> {
  const store = requireHandle('store');
  const key = overridesKey();
  if (!store.has(key)) store.set(key, {});
  const overrides = store.get(key);
  return isPlainRecord(overrides) ? overrides : {};
}
