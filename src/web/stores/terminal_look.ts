/** Reads the record in which a device keeps the look of its terminals. */
import {
  BUILTIN_IDS,
  type BuiltinThemeId,
  COLOR_KEYS,
  parseSettings,
  type TerminalFont,
  type TerminalThemeColors,
  type TerminalThemeSettings,
} from '../../rules/terminal_theme';

/**
 * The least contrast of text. Colours with less, such as those of `ls` on a light background, are drawn
 * darker or lighter; the palettes stay as they are.
 */
export const READABLE_CONTRAST = 4.5;

/**
 * Whether a value is a valid record. This is stricter than the settings service, which removes blanks around
 * names by itself.
 */
export function isTerminalThemeSettings(value: unknown): value is TerminalThemeSettings {
  const isValid = parseSettings(value) !== null;
  return isValid && (value as TerminalThemeSettings).customThemes.every(({ name }) => name === name.trim());
}

export function copyTerminalTheme(settings: TerminalThemeSettings): TerminalThemeSettings {
  return {
    ...settings,
    customThemes: settings.customThemes.map((theme) => ({ ...theme, colors: { ...theme.colors } })),
    font: { ...settings.font },
  };
}

/** The colours to draw with. If the chosen theme is gone, they follow the look of the page. */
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

/** The colours of a built-in theme, from the style sheet. */
export function readPresetColors(preset: BuiltinThemeId): TerminalThemeColors {
  const style = getComputedStyle(document.documentElement);
  const colors: Partial<TerminalThemeColors> = {};
  for (const key of COLOR_KEYS) {
    const name = key.replace(/[A-Z]/g, (capital) => `-${capital.toLowerCase()}`);
    const color = fullHex(style.getPropertyValue(`--terminal-preset-${preset}-${name}`));
    if (!color) throw new Error(`Invalid terminal preset token: ${preset}/${key}`);
    colors[key] = color;
  }
  return colors as TerminalThemeColors;
}

/**
 * An opaque colour as "#RRGGBB". The build may have written it in a shorter way. Undefined for any other
 * colour.
 */
function fullHex(color: string): string | undefined {
  const ink = new OffscreenCanvas(1, 1).getContext('2d');
  if (!ink || !CSS.supports('color', color)) return undefined;
  ink.fillStyle = color;
  return /^#[0-9a-f]{6}$/.test(ink.fillStyle) ? ink.fillStyle.toUpperCase() : undefined;
}

/**
 * The font options for the terminal emulator. The page's own fixed-width fonts follow the chosen one, for
 * characters that it lacks and for devices that don't have it.
 */
export function terminalFontOptions({ family, size }: TerminalFont) {
  const fallback = getComputedStyle(document.documentElement).getPropertyValue('--font-fixed').trim();
  return {
    fontFamily: family.trim() === '' ? fallback : `${quoteFontFamily(family)}, ${fallback}`,
    fontSize: size,
  };
}

/** The height of a line in pixels, measured as the emulator does. */
export function lineHeightOf(font: TerminalFont): number {
  const { fontFamily, fontSize } = terminalFontOptions(font);
  const ink = new OffscreenCanvas(1, 1).getContext('2d');
  if (!ink) return fontSize;
  ink.font = `${fontSize}px ${fontFamily}`;
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = ink.measureText('W');
  return Math.ceil(fontBoundingBoxAscent + fontBoundingBoxDescent);
}

export function quoteFontFamily(family: string): string {
  return `"${family.trim().replace(/["\\]/g, '\\$&')}"`;
}
