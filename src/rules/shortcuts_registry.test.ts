/*
 * Pins down how bindings are spelt, checked and resolved. The cases build on the standard
 * spelling, since bindings are compared as text in every later step. `validate` judges one wanted
 * change against the other actions' bindings, whereas `resolve` takes a whole table and repairs it
 * instead of refusing it. Both are run here with the win32 defaults, so the expected conflicts
 * depend on those.
 */
import { expect, test } from 'vitest';
import { getShadowedUse, normalize, resolve, SHORTCUT_ACTIONS, validate } from './shortcuts_registry';

test('the defaults of a platform never collide and are spelt as they are stored', () => {
  for (const platform of ['win32', 'darwin', 'linux'] as const) {
    const defaults = Object.fromEntries(SHORTCUT_ACTIONS.map(({ id, defaults }) => [id, defaults[platform]]));
    // 24 is the number of actions, so a smaller set means that two share a default. A new action
    // raises it.
    expect(new Set(Object.values(defaults)).size).toBe(24);
    expect(Object.values(defaults).map(normalize)).toEqual(Object.values(defaults));
    expect(resolve(platform)).toEqual(defaults);
  }
});

// Empty parts and repeated modifiers vanish, and the last part that is no modifier wins. As `cmd`
// is no modifier, `KeyC` displaces it.
test.each([
  ['SHIFT+ctrl+KeyC', 'ctrl+shift+KeyC'],
  ['meta+ alt +KeyD', 'alt+meta+KeyD'],
  ['ctrl++ctrl+KeyA+KeyB', 'ctrl+KeyB'],
  ['cmd+KeyC', 'KeyC'],
  ['shift+ctrl', 'ctrl+shift'],
  ['+++', ''],
  [7, ''],
])('%j is the binding %j', (binding, expected) => {
  expect(normalize(binding)).toBe(expected);
  expect(normalize(expected)).toBe(expected);
});

/**
 * Moves paste away from its default, which frees ctrl+KeyV for another action.
 */
const rebound = { 'session.paste': 'ctrl+shift+KeyY' };
const stolen = { 'session.interrupt': 'ctrl+KeyB' };

// The reserved keys are checked before conflicts, so ctrl+KeyC is refused as reserved and not as
// the binding of `session.interrupt`.
test.each([
  ['no.action', null, {}, { reason: 'unknown-action' }],
  ['constructor', 'F7', {}, { reason: 'unknown-action' }],
  ['session.interrupt', 'F7', {}, { reason: 'not-rebindable' }],
  ['session.copy', null, {}, null],
  ['session.copy', undefined, {}, { reason: 'invalid-key' }],
  ['session.copy', 'ctrl+shift+Foo', {}, { reason: 'invalid-key' }],
  ['session.copy', 'ctrl+shift', {}, { reason: 'invalid-key' }],
  ['session.copy', 'F13', {}, { reason: 'invalid-key' }],
  ['session.copy', 'Tab', {}, { reason: 'needs-modifier' }],
  ['session.copy', 'Numpad5', {}, { reason: 'needs-modifier' }],
  ['session.copy', 'Escape', {}, null],
  ['session.copy', 'shift+KeyA', {}, null],
  ['session.copy', 'ctrl+KeyC', {}, { reason: 'reserved', use: 'KEY_INTERRUPTS' }],
  ['session.selectAll', 'ctrl+KeyV', {}, { reason: 'conflict', holder: 'session.paste' }],
  ['session.selectAll', 'ctrl+KeyV', rebound, null],
  ['session.selectAll', 'shift+ctrl+KeyY', rebound, { reason: 'conflict', holder: 'session.paste' }],
  ['tab.new', 'ctrl+shift+KeyC', {}, { reason: 'conflict', holder: 'session.copy' }],
  ['tab.new', 'ctrl+KeyB', stolen, { reason: 'conflict', holder: 'session.interrupt' }],
])('%s as %j with %j: %j', (id, binding, overrides, expected) => {
  expect(validate(id, binding, 'win32', overrides)).toEqual(expected);
});

// Actions claim bindings in list order, after those that can't be rebound. With ctrl+shift+KeyV
// wanted three times, `tab.new` comes first and the other two return to their defaults. When copy
// takes ctrl+shift+Minus, `view.zoomOut` finds its own default gone and ends up with null.
test.each([
  [{ 'session.clear': 'shift+ctrl+KeyK' }, { 'session.clear': 'ctrl+shift+KeyK' }],
  [{ 'view.scrollTop': null }, { 'view.scrollTop': null }],
  [{ 'session.clear': 'ctrl+KeyC' }, { 'session.clear': 'ctrl+shift+KeyL' }],
  [{ 'session.clear': ['F7'] }, { 'session.clear': 'ctrl+shift+KeyL' }],
  [
    { 'session.selectAll': 'ctrl+KeyV' },
    { 'session.selectAll': 'ctrl+shift+KeyA', 'session.paste': 'ctrl+KeyV' },
  ],
  [stolen, { 'session.interrupt': 'ctrl+KeyC' }],
  [
    {
      'session.copy': 'ctrl+shift+KeyV',
      'session.selectAll': 'ctrl+shift+KeyV',
      'tab.new': 'ctrl+shift+KeyV',
    },
    {
      'tab.new': 'ctrl+shift+KeyV',
      'session.copy': 'ctrl+shift+KeyC',
      'session.selectAll': 'ctrl+shift+KeyA',
    },
  ],
  [
    { 'session.copy': 'ctrl+shift+KeyT' },
    { 'tab.new': 'ctrl+shift+KeyT', 'session.copy': 'ctrl+shift+KeyC' },
  ],
  [{ 'session.copy': 'ctrl+shift+Minus' }, { 'session.copy': 'ctrl+shift+Minus', 'view.zoomOut': null }],
])('a table of another device is repaired: %j', (overrides, expected) => {
  const resolved = resolve('win32', overrides);
  expect(resolved).toMatchObject(expected);
  // Several actions may have no binding, so null is left out of the search for duplicates.
  const bound = Object.values(resolved).filter((binding) => binding !== null);
  expect(new Set(bound).size).toBe(bound.length);
  expect(Object.keys(resolved).length).toBe(SHORTCUT_ACTIONS.length);
});

// Bindings are looked up as whole text, so an added Shift makes ctrl+KeyK a different key.
test.each([
  ['ctrl+KeyL', 'KEY_CLEARS'],
  ['shift+KeyA', 'KEY_TYPES_SHIFTED'],
  ['shift+ctrl+KeyK', null],
  ['shift+Tab', null],
  [null, null],
  ['constructor', null],
])('with %s a shell loses: %s', (binding, use) => expect(getShadowedUse(binding)).toBe(use));
