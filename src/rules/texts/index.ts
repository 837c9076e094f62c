/** The texts that the main process shows to people, by code. Each file here has the texts of one subject. */
import { LOCALES, type Locale } from '../settings';
import { shownName } from '../shown_name';
import { AGENT_TEXTS } from './agent';
import { AGENT_TOOLS_TEXTS } from './agent_tools';
import { AI_TEXTS } from './ai';
import { FILES_TEXTS } from './files';
import { FTP_TEXTS } from './ftp';
import { MONITOR_TEXTS } from './monitor';
import { PAGE_TEXTS } from './page';
import { PANELS_TEXTS } from './panels';
import { PASTING_TEXTS } from './pasting';
import { PROGRAM_TEXTS } from './program';
import { REASONS_TEXTS } from './reasons';
import { SHELL_KEYS_TEXTS } from './shell_keys';
import { SSH_TEXTS } from './ssh';
import { TRUST_TEXTS } from './trust';
import { UPDATES_AND_SYNC_TEXTS } from './updates_and_sync';
import type { NamesIn } from './values';

/** Each text in every language, in the order of `LOCALES`. */
type Table = Record<string, readonly [string, string, string]>;

export const TEXTS = {
  ...AGENT_TEXTS,
  ...AGENT_TOOLS_TEXTS,
  ...AI_TEXTS,
  ...FILES_TEXTS,
  ...FTP_TEXTS,
  ...MONITOR_TEXTS,
  ...PAGE_TEXTS,
  ...PANELS_TEXTS,
  ...PASTING_TEXTS,
  ...PROGRAM_TEXTS,
  ...REASONS_TEXTS,
  ...SHELL_KEYS_TEXTS,
  ...SSH_TEXTS,
  ...TRUST_TEXTS,
  ...UPDATES_AND_SYNC_TEXTS,
} as const satisfies Table;

export type TextCode = keyof typeof TEXTS;

/** The codes whose texts need no values. */
export type PlainTextCode = {
  [Code in TextCode]: TextValues<Code> extends [] ? Code : never;
}[TextCode];

/** The named values that the text of a code needs. */
export type TextValues<Code extends TextCode> = [NamesIn<(typeof TEXTS)[Code][0]>] extends [never]
  ? []
  : [values: Record<NamesIn<(typeof TEXTS)[Code][0]>, string | number>];

export function textOf<Code extends TextCode>(
  locale: Locale,
  code: Code,
  ...[values]: TextValues<Code>
): string {
  const text: string = TEXTS[code][LOCALES.indexOf(locale)] ?? TEXTS[code][0];
  const given: Record<string, string | number> = values ?? {};
  return text.replace(/\{(\w+)\}/g, (_, name: string) => shownName(String(given[name]), locale));
}
