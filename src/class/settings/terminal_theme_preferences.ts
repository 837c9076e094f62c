import { hasExactKeys } from '../records';
import type { JsonStore } from '../storage/json_store';
import {
  createDefaults,
  parseSettings,
  recoverSettings,
  TerminalThemePreferenceError,
  type TerminalThemeSettings,
} from './terminal_theme';

export interface TerminalThemeSnapshot {
  settings: TerminalThemeSettings;
  /** The stored record is damaged; these are its remains, and the next save replaces it. */
  recovered: boolean;
}

/** The device's document, or null while it cannot be read. */
type DeviceStore = Pick<JsonStore, 'get' | 'set'> | null;

/** Never writes, whatever it finds. */
export function readTerminalTheme(store: DeviceStore): TerminalThemeSnapshot {
  const stored = readStored(store);
  if (stored === undefined) return { settings: createDefaults(), recovered: false };
  try {
    return { settings: parseSettings(withFont(stored)), recovered: false };
  } catch (error) {
    if (error instanceof TerminalThemePreferenceError && error.code === 'TERMINAL_THEME_INVALID') {
      return { settings: recoverSettings(stored), recovered: true };
    }
    throw error;
  }
}

/** Saves the whole record, unless another save has come since the page read it. */
export function writeTerminalTheme(store: DeviceStore, value: unknown): TerminalThemeSnapshot {
  const submitted = parseSettings(value);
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

function readStored(store: DeviceStore): unknown {
  try {
    if (store) return store.get('terminalTheme');
  } catch {
    // Reported like a document that is not there.
  }
  throw new TerminalThemePreferenceError('TERMINAL_THEME_READ_FAILED');
}

/** The first version of the record had no font. */
function withFont(stored: unknown): unknown {
  const keys = ['schemaVersion', 'revision', 'mode', 'selectedThemeId', 'customThemes'] as const;
  const first = hasExactKeys(stored, keys) && stored.schemaVersion === 1;
  return first ? { ...stored, schemaVersion: 2, font: createDefaults().font } : stored;
}
