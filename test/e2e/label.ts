import type { TextArguments, TextPath } from '../../src/web/locales/paths';
import texts from '../../src/web/locales/zh-CN';

/** What stands on a control, in the language that the program speaks in its tests. Better words break none of them. */
export function label<Path extends TextPath>(path: Path, ...[values]: TextArguments<Path>): string {
  const text = path
    .split('.')
    .reduce<unknown>((group, key) => (group as Record<string, unknown>)[key], texts);
  return String(text).replace(/\{(\w+)\}/g, (_, name) => String((values as Record<string, unknown>)?.[name]));
}
