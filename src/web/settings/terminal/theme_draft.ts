import { type CustomTerminalTheme, MAX_NAME_LENGTH } from '../../../rules/terminal_theme';
import { t } from '../../locales';

const COLOR = /^#[0-9a-f]{6}$/i;
/** Control characters, which would be invisible in a name. */
const CONTROL = /\p{Cc}/u;

export const isColor = (text: string) => COLOR.test(text);

/** What is wrong with a theme's name; empty if nothing is. */
export function nameError(name: string, others: CustomTerminalTheme[]): string {
  const trimmed = name.trim();
  if (trimmed === '' || trimmed.length > MAX_NAME_LENGTH || CONTROL.test(trimmed))
    return t('terminalTheme.invalidName', { max: MAX_NAME_LENGTH });
  return isNameTaken(trimmed, others) ? t('terminalTheme.duplicateName') : '';
}

/** A name that no other theme has, with a number if necessary. */
export function freeName(usual: string, themes: CustomTerminalTheme[]): string {
  let name = usual.slice(0, MAX_NAME_LENGTH);
  for (let count = 2; isNameTaken(name, themes); count++) {
    const suffix = ` ${count}`;
    name = usual.slice(0, MAX_NAME_LENGTH - suffix.length) + suffix;
  }
  return name;
}

function isNameTaken(name: string, themes: CustomTerminalTheme[]): boolean {
  return themes.some((theme) => theme.name.trim().toLowerCase() === name.toLowerCase());
}

/** The contrast between two colours, from 1 to 21. Readable text needs at least 4.5. */
export function contrastRatio(one: string, other: string): number {
  if (!isColor(one) || !isColor(other)) return 1;
  const [darker = 0, lighter = 0] = [luminance(one), luminance(other)].toSorted((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance(color: string): number {
  const linear = (at: number) => {
    const value = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(1) + 0.7152 * linear(3) + 0.0722 * linear(5);
}
