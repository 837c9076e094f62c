import english from '../../src/web/locales/en-US';
import type { TextArguments, TextPath } from '../../src/web/locales/paths';
import chinese from '../../src/web/locales/zh-CN';

type Texts = { [key: string]: string | Texts };

const labelsOf =
  (texts: Texts) =>
  <Path extends TextPath>(path: Path, ...[values]: TextArguments<Path>): string => {
    const text = path.split('.').reduce<string | Texts>((group, key) => (group as Texts)[key] ?? '', texts);
    return String(text).replace(/\{(\w+)\}/g, (_, name) =>
      String((values as Record<string, unknown>)?.[name]),
    );
  };

/** What stands on a control, in the language that the program speaks in its tests. Better words break none of them. */
export const label = labelsOf(chinese);

/** For a test that has chosen English. */
export const englishLabel = labelsOf(english);
