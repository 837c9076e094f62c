import { CodedError } from '../../common/errors';
import { hasExactKeys } from '../../rules/records';
import {
  createDefaults,
  isFromLaterVersion,
  parseSettings,
  recoverSettings,
  type TerminalThemeSettings,
} from '../../rules/terminal_theme';
import type { JsonStore } from '../storage/json_store';

export class TerminalThemePreferenceError extends CodedError {
  constructor(
    code:
      | 'TERMINAL_THEME_INVALID'
      | 'TERMINAL_THEME_UNSUPPORTED'
      | 'TERMINAL_THEME_CONFLICT'
      | 'TERMINAL_THEME_READ_FAILED'
      | 'TERMINAL_THEME_SAVE_FAILED',
  ) {
    super('Terminal theme preferences are unavailable.', code);
  }
}

export interface TerminalThemeSnapshot {
  settings: TerminalThemeSettings;
  /**
   * True if the stored record is damaged. The snapshot then has what is left of it, and the next save
   * replaces the record.
   */
  recovered: boolean;
}

/** The stored document of this device, or null if it can't be read. */
type DeviceStore = Pick<JsonStore, 'get' | 'set'> | null;

/** Reads the theme, and writes nothing even if the record is damaged. */
export function readTerminalTheme(store: DeviceStore): TerminalThemeSnapshot {
  const stored = readStored(store);
  if (stored === undefined) return { settings: createDefaults(), recovered: false };
  requireKnownVersion(stored);
  const settings = parseSettings(withFont(stored));
  return { settings: settings ?? recoverSettings(stored), recovered: settings === null };
}

/** Saves the whole record, unless another save came after the page has read it. */
export function writeTerminalTheme(store: DeviceStore, value: unknown): TerminalThemeSnapshot {
  requireKnownVersion(value);
  const submitted = parseSettings(value);
  if (!submitted) throw new TerminalThemePreferenceError('TERMINAL_THEME_INVALID');
  if (submitted.revision !== readTerminalTheme(store).settings.revision) {
    throw new TerminalThemePreferenceError('TERMINAL_THEME_CONFLICT');
  }
  if (submitted.revision === Number.MAX_SAFE_INTEGER) {
    throw new TerminalThemePreferenceError('TERMINAL_THEME_INVALID');
  }
  const settings = { ...submitted, revision: submitted.revision + 1 };
  try {
    store?.set('terminalTheme', settings);
  } catch {
    throw new TerminalThemePreferenceError('TERMINAL_THEME_SAVE_FAILED');
  }
  return { settings, recovered: false };
}

function requireKnownVersion(record: unknown): void {
  if (isFromLaterVersion(record)) throw new TerminalThemePreferenceError('TERMINAL_THEME_UNSUPPORTED');
}

function readStored(store: DeviceStore): unknown {
  try {
    if (store) return store.get('terminalTheme');
  } catch {
    // This is reported in the same way as a missing document.
  }
  throw new TerminalThemePreferenceError('TERMINAL_THEME_READ_FAILED');
}

/** Adds the font that the first version of the record didn't have. */
function withFont(stored: unknown): unknown {
  const keys = ['schemaVersion', 'revision', 'mode', 'selectedThemeId', 'customThemes'] as const;
  const first = hasExactKeys(stored, keys) && stored.schemaVersion === 1;
  return first ? { ...stored, schemaVersion: 2, font: createDefaults().font } : stored;
}
