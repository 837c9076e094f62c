/*
 * Pins the exact input for two-line commands: newlines inside stay, control characters vanish, and
 * a single carriage return at the end runs everything.
 */
import { expect, test } from 'vitest';
import { commandInput } from './command_input';

test.each([
  ['df -h\nls', false, 'df -h\nls\r'],
  ['df -h\nls', true, '\x1b[200~df -h\nls\x1b[201~\r'],
  ['ls\x1b[201~\nreboot', true, '\x1b[200~ls[201~\nreboot\x1b[201~\r'],
  ['ls\x03\nreboot', true, '\x1b[200~ls\nreboot\x1b[201~\r'],
])('%j becomes one paste where the shell knows pasting (%s)', (command, knowsPasting, input) => {
  expect(commandInput(command, knowsPasting)).toBe(input);
});
