/*
 * Flattens the default settings under `app` into dotted paths and compares them with the rule
 * table in both directions, so a default without a rule fails as much as a rule without a default.
 */
import { expect, test } from 'vitest';
import { isPlainRecord } from '../../rules/records';
import { SETTING_RULES } from '../../rules/settings';
import { DEFAULT_SETTINGS } from './defaults';

/** All values below a member, with their paths. An empty record counts as a value. */
function values(path: string, value: unknown): [string, unknown][] {
  if (!isPlainRecord(value) || Object.keys(value).length === 0) return [[path, value]];
  return Object.entries(value).flatMap(([name, member]) => values(`${path}.${name}`, member));
}

test('every setting has a rule, which its default obeys', () => {
  const settings = values('app', DEFAULT_SETTINGS.app);
  expect([...SETTING_RULES.keys()].sort()).toEqual(settings.map(([path]) => path).sort());
  // The path is passed as the message, so a failure names the setting.
  for (const [path, value] of settings) expect(SETTING_RULES.get(path)?.accepts(value), path).toBe(true);
});
