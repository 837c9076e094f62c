/**
 * The look of this device's terminals. The page always sends this record as a whole, and it is stored with
 * the device's other state.
 */
import { hasExactKeys, isPlainRecord } from './records';

/** The themes that come with the program. The page has their colours. */
export const BUILTIN_IDS = ['kv-light', 'kv-dark', 'dracula', 'nord', 'solarized-light'] as const;
export type BuiltinThemeId = (typeof BUILTIN_IDS)[number];

export const COLOR_KEYS = [
  'background',
  'foreground',
  'cursor',
  'cursorAccent',
  'selectionBackground',
  'selectionForeground',
  'black',
  'red',
  'green',
  'yellow',
  'blue',
  'magenta',
  'cyan',
  'white',
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const;
export type TerminalThemeColors = Record<(typeof COLOR_KEYS)[number], string>;

export interface CustomTerminalTheme {
  /** "custom-" and a UUID. */
  id: string;
  name: string;
  /** The theme from which this one was made. */
  baseThemeId: BuiltinThemeId;
  colors: TerminalThemeColors;
}

export interface TerminalFont {
  /** Empty for the default monospace font. */
  family: string;
  size: number;
}

export interface TerminalThemeSettings {
  schemaVersion: 2;
  /** The number of the last save. The next save must name it, or it is refused. */
  revision: number;
  mode: 'follow-app' | 'fixed';
  /** The theme that the person chose. In the mode "follow-app" it is only remembered. */
  selectedThemeId: string;
  customThemes: CustomTerminalTheme[];
  font: TerminalFont;
}

const SCHEMA_VERSION = 2;
export const MAX_CUSTOM_THEMES = 50;
export const MAX_NAME_LENGTH = 40;
export const MAX_FAMILY_LENGTH = 80;
export const MIN_FONT_SIZE = 8;
export const MAX_FONT_SIZE = 32;

const CUSTOM_ID = /^custom-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
const COLOR = /^#[0-9a-f]{6}$/i;
/** Characters that are invisible in a name or would break its line. */
const INVISIBLE = /[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}]/u;

export function createDefaults(): TerminalThemeSettings {
  return {
    schemaVersion: SCHEMA_VERSION,
    revision: 0,
    mode: 'follow-app',
    selectedThemeId: 'kv-dark',
    customThemes: [],
    font: { family: '', size: 14 },
  };
}

/**
 * The trimmed name of a font family, which is empty for the default font; null when the value can't be one.
 */
export function parseTerminalFontFamily(value: unknown): string | null {
  if (typeof value !== 'string' || INVISIBLE.test(value)) return null;
  const family = value.trim();
  if (family === '' && value !== '') return null;
  return family.length <= MAX_FAMILY_LENGTH ? family : null;
}

/** Whether the record was written by a later version of the program, whose rules are unknown here. */
export function isFromLaterVersion(value: unknown): boolean {
  if (!isPlainRecord(value) || typeof value.schemaVersion !== 'number') return false;
  return value.schemaVersion > SCHEMA_VERSION;
}

/** Checks a record and returns a normalized copy; null when anything in it is invalid. */
export function parseSettings(value: unknown): TerminalThemeSettings | null {
  const keys = ['schemaVersion', 'revision', 'mode', 'selectedThemeId', 'customThemes', 'font'] as const;
  if (!hasExactKeys(value, keys) || value.schemaVersion !== SCHEMA_VERSION) return null;
  const { revision, mode, selectedThemeId } = value;
  if (!isRevision(revision) || (mode !== 'follow-app' && mode !== 'fixed')) return null;
  const entries = value.customThemes;
  if (!Array.isArray(entries) || entries.length > MAX_CUSTOM_THEMES) return null;
  const font = parseFont(value.font);
  const customThemes = takeThemes(entries);
  if (!font || customThemes.length < entries.length) return null;
  if (!isThemeId(selectedThemeId, customThemes)) return null;
  return { schemaVersion: SCHEMA_VERSION, revision, mode, selectedThemeId, customThemes, font };
}

/** Keeps the valid parts of a damaged record. Each part is checked by itself. */
export function recoverSettings(value: unknown): TerminalThemeSettings {
  const settings = createDefaults();
  if (!isPlainRecord(value)) return settings;
  if (isRevision(value.revision)) settings.revision = value.revision;
  if (isPlainRecord(value.font)) {
    settings.font.family = parseTerminalFontFamily(value.font.family) ?? '';
    if (isFontSize(value.font.size)) settings.font.size = value.font.size;
  }
  if (Array.isArray(value.customThemes)) settings.customThemes = takeThemes(value.customThemes);
  if (isThemeId(value.selectedThemeId, settings.customThemes)) {
    settings.selectedThemeId = value.selectedThemeId;
    if (value.mode === 'fixed') settings.mode = 'fixed';
  }
  return settings;
}

/** The valid themes in their order, without those that repeat the id or the name of an earlier one. */
function takeThemes(entries: unknown[]): CustomTerminalTheme[] {
  const taken: CustomTerminalTheme[] = [];
  const ids = new Set<string>();
  const names = new Set<string>();
  for (const entry of entries) {
    const theme = parseCustomTheme(entry);
    if (!theme || ids.has(theme.id.toLowerCase()) || names.has(theme.name.toLowerCase())) continue;
    ids.add(theme.id.toLowerCase());
    names.add(theme.name.toLowerCase());
    taken.push(theme);
    if (taken.length === MAX_CUSTOM_THEMES) break;
  }
  return taken;
}

function parseCustomTheme(value: unknown): CustomTerminalTheme | null {
  if (!hasExactKeys(value, ['id', 'name', 'baseThemeId', 'colors'])) return null;
  const { id, name, baseThemeId } = value;
  if (typeof id !== 'string' || !CUSTOM_ID.test(id)) return null;
  if (typeof name !== 'string' || /\p{Cc}/u.test(name) || !isBuiltinId(baseThemeId)) return null;
  const trimmed = name.trim();
  const colors = parseColors(value.colors);
  if (trimmed === '' || trimmed.length > MAX_NAME_LENGTH || !colors) return null;
  return { id, name: trimmed, baseThemeId, colors };
}

function parseColors(value: unknown): TerminalThemeColors | null {
  if (!hasExactKeys(value, COLOR_KEYS)) return null;
  const colors: Partial<TerminalThemeColors> = {};
  for (const key of COLOR_KEYS) {
    const color = value[key];
    if (typeof color !== 'string' || !COLOR.test(color)) return null;
    colors[key] = color.toUpperCase();
  }
  return colors as TerminalThemeColors;
}

function parseFont(value: unknown): TerminalFont | null {
  if (!hasExactKeys(value, ['family', 'size']) || !isFontSize(value.size)) return null;
  const family = parseTerminalFontFamily(value.family);
  return family === null ? null : { family, size: value.size };
}

function isThemeId(value: unknown, customThemes: CustomTerminalTheme[]): value is string {
  return isBuiltinId(value) || customThemes.some((theme) => theme.id === value);
}

function isBuiltinId(value: unknown): value is BuiltinThemeId {
  return BUILTIN_IDS.some((id) => id === value);
}

function isRevision(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isFontSize(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= MIN_FONT_SIZE && Number(value) <= MAX_FONT_SIZE;
}
