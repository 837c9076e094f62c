/*
 * Compares the whole result of `placeTitle` for one base window, of which each case changes at
 * most one field.
 */
import { expect, test } from 'vitest';
import { placeTitle } from './title_placement';

const DESKTOP = {
  hasMacButtons: false,
  hasPane: true,
  paneUnfolded: true,
  paneWidth: 300,
  tabsOnly: false,
};

// At a pane width of 10 the title would get 38 + 10 - 2 - 52 = -6 pixels, hence 0. The macOS inset
// is 84 wider, which title and `tabsGap` both lose: 284 becomes 200, and 296 becomes 212.
test.each([
  ['above an unfolded pane', {}, { inset: 8, title: { left: 52, width: 284 }, tabsGap: 296 }],
  ['above a narrow pane', { paneWidth: 10 }, { inset: 8, title: { left: 52, width: 0 }, tabsGap: 6 }],
  [
    'beside a folded pane',
    { paneUnfolded: false },
    { inset: 8, title: { left: 52, width: 112 }, tabsGap: 124 },
  ],
  [
    'right of the buttons of macOS',
    { hasMacButtons: true },
    { inset: 92, title: { left: 136, width: 200 }, tabsGap: 212 },
  ],
  ['in the row on a screen without a pane', { hasPane: false }, { inset: 8, title: { gap: 6 }, tabsGap: 6 }],
  ['nowhere when local tabs need the room', { tabsOnly: true }, { inset: 8, tabsGap: 6 }],
])('the title stands %s', (_, change, expected) =>
  expect(placeTitle({ ...DESKTOP, ...change })).toEqual(expected),
);
