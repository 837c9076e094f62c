/*
 * Checks that a phone number takes precedence over a mail address, and how much of either stays
 * readable.
 */
import { expect, test } from 'vitest';
import { maskAccountName } from './account_name';

test.each([
  ['13812345678', 'a@b.c', '138****5678'],
  ['12345', '', '123****'],
  ['', 'ab@b.c', 'a*@b.c'],
  ['', 'abc@b.c', 'ab*@b.c'],
  ['', 'abcdef@b.c', 'ab****@b.c'],
  ['', '', ''],
])('%s %s is shown as %s', (phone, mail, shown) => expect(maskAccountName(phone, mail)).toBe(shown));
