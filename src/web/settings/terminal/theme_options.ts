import {
  BUILTIN_IDS,
  type BuiltinThemeId,
  type CustomTerminalTheme,
  type TerminalThemeSettings,
} from '../../../rules/terminal_theme';
import { t } from '../../locales';
import { readPresetColors } from '../../stores/terminal_look';

/** A theme in the list: a built-in one, or one that the person has made. */
export interface ThemeOption extends Omit<CustomTerminalTheme, 'colors'> {
  colors: Readonly<CustomTerminalTheme['colors']>;
  isCustom: boolean;
}

const NAMES = {
  'kv-light': 'terminalTheme.presets.kvLight',
  'kv-dark': 'terminalTheme.presets.kvDark',
  dracula: 'terminalTheme.presets.dracula',
  nord: 'terminalTheme.presets.nord',
  'solarized-light': 'terminalTheme.presets.solarizedLight',
} as const satisfies Record<BuiltinThemeId, string>;

export function themeOptions(customThemes: CustomTerminalTheme[]): ThemeOption[] {
  const presets = BUILTIN_IDS.map((id) => ({
    id,
    name: t(NAMES[id]),
    baseThemeId: id,
    colors: readPresetColors(id),
    isCustom: false,
  }));
  return [...presets, ...customThemes.map((theme) => ({ ...theme, isCustom: true }))];
}

/** The built-in theme that matches the look of the page. */
export function presetFor(appearance: 'light' | 'dark'): BuiltinThemeId {
  return appearance === 'dark' ? 'kv-dark' : 'kv-light';
}

/** The theme that the terminals show now. */
export function effectiveThemeId(settings: TerminalThemeSettings, appearance: 'light' | 'dark'): string {
  return settings.mode === 'fixed' ? settings.selectedThemeId : presetFor(appearance);
}
