/** What the page makes of the record in which a device keeps the look of its terminals. */
import {
  BUILTIN_IDS,
  type BuiltinThemeId,
  COLOR_KEYS,
  parseSettings,
  type TerminalFont,
  type TerminalThemeColors,
  type TerminalThemeSettings,
} from '../../class/settings/terminal_theme';

const COLOR = /^#[0-9a-f]{6}$/i;

/** Stricter than the settings service, which takes outer blanks off a name by itself. */
export function isTerminalThemeSettings(value: unknown): value is TerminalThemeSettings {
  try {
    parseSettings(value);
  } catch {
    return false;
  }
  return (value as TerminalThemeSettings).customThemes.every(({ name }) => name === name.trim());
}

export function copyTerminalTheme(settings: TerminalThemeSettings): TerminalThemeSettings {
  return {
    ...settings,
    customThemes: settings.customThemes.map((theme) => ({ ...theme, colors: { ...theme.colors } })),
    font: { ...settings.font },
  };
}

/** The colours in force. A chosen theme that is gone leaves the choice to the look of the page. */
export function resolveTerminalColors(
  { mode, selectedThemeId, customThemes }: TerminalThemeSettings,
  appearance: 'light' | 'dark',
): TerminalThemeColors {
  if (mode === 'fixed') {
    const preset = BUILTIN_IDS.find((id) => id === selectedThemeId);
    if (preset) return readPresetColors(preset);
    const custom = customThemes.find(({ id }) => id === selectedThemeId);
    if (custom) return { ...custom.colors };
  }
  return readPresetColors(appearance === 'light' ? 'kv-light' : 'kv-dark');
}

/** The colours of a built-in theme, which stand in the style sheet. */
export function readPresetColors(preset: BuiltinThemeId): TerminalThemeColors {
  const style = getComputedStyle(document.documentElement);
  const colors: Partial<TerminalThemeColors> = {};
  for (const key of COLOR_KEYS) {
    const name = key.replace(/[A-Z]/g, (capital) => `-${capital.toLowerCase()}`);
    const color = style.getPropertyValue(`--terminal-preset-${preset}-${name}`).trim();
    if (!COLOR.test(color)) throw new Error(`Invalid terminal preset token: ${preset}/${key}`);
    colors[key] = color.toUpperCase();
  }
  return colors as TerminalThemeColors;
}

/**
 * A font in the form that the emulator takes. The page's own fonts for code follow the chosen one, for
 * characters that it lacks and for devices that don't have it.
 */
export function terminalFontOptions({ family, size }: TerminalFont) {
  const fallback = getComputedStyle(document.documentElement).getPropertyValue('--font-fixed').trim();
  return {
    fontFamily: family.trim() === '' ? fallback : `${quoteFontFamily(family)}, ${fallback}`,
    fontSize: size,
  };
}

export function quoteFontFamily(family: string): string {
  return `"${family.trim().replace(/["\\]/g, '\\$&')}"`;
}
