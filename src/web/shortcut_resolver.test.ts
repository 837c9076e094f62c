/*
 * Takes the resolver through its life in one test: before anything is read, after a first read,
 * and after a reload that fails. The resolver keeps its shortcuts in module variables, so the
 * order of these steps matters.
 */
import { expect, test, vi } from 'vitest';
import { resolve, SHORTCUT_ACTIONS } from '../rules/shortcuts_registry';
import { loadShortcuts, reloadShortcuts, resolveShortcut, shortcutCombination } from './shortcut_resolver';

const getShortcuts = vi.fn();
vi.stubGlobal('window', { settings: { getShortcuts } });

const press = (code: string, ...held: ('ctrl' | 'alt' | 'meta' | 'shift')[]) => ({
  code,
  ctrlKey: held.includes('ctrl'),
  altKey: held.includes('alt'),
  metaKey: held.includes('meta'),
  shiftKey: held.includes('shift'),
});
const answer = (overrides: Record<string, string | null>) => ({
  ok: true,
  data: { registry: SHORTCUT_ACTIONS, resolved: resolve('linux', overrides) },
});

test('keys mean what the settings say, in their own scope, and keep that through a failed reload', async () => {
  expect(shortcutCombination(press('KeyC', 'shift', 'ctrl'))).toBe('ctrl+shift+KeyC');
  expect(shortcutCombination(press('ShiftLeft', 'shift'))).toBe('');
  // Nothing was read yet, so even Ctrl+C has no action.
  expect(resolveShortcut(press('KeyC', 'ctrl'), 'terminal.session')).toBe('');

  // An action without a combination gets no entry in the resolver's map.
  getShortcuts.mockResolvedValueOnce(answer({ 'session.clear': null }));
  // The second call finds the first one's promise and waits for it, which makes one request for
  // both.
  await Promise.all([loadShortcuts(), loadShortcuts()]);
  expect(getShortcuts).toHaveBeenCalledOnce();
  getShortcuts.mockResolvedValueOnce({ ok: false, error: 'gone' });
  await reloadShortcuts();

  expect(resolveShortcut(press('KeyC', 'ctrl'), 'terminal.session')).toBe('session.interrupt');
  expect(resolveShortcut(press('KeyC', 'ctrl'), 'terminal.container')).toBe('');
  expect(resolveShortcut(press('KeyL', 'ctrl', 'shift'), 'terminal.session')).toBe('');
});
