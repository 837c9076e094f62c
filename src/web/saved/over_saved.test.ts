/*
 * Saved notes are added only if they changed since opening and the typed text doesn't already
 * include them, so `mine` written by both appears once.
 */
import { expect, test } from 'vitest';
import { notesOverSaved } from './over_saved';

test.each([
  ['nobody else has changed them', 'old', 'old', 'mine', 'mine'],
  ['others have come', 'theirs', 'old', 'mine', 'mine\n\ntheirs'],
  ['both have written the same', 'mine', 'old', 'mine', 'mine'],
  ['they were emptied while others came', 'theirs', 'old', '', 'theirs'],
  ['others have emptied them', '', 'old', 'mine', 'mine'],
])('notes keep what nobody has seen: %s', (_, saved, opened, typed, kept) => {
  expect(notesOverSaved(saved, opened, typed)).toBe(kept);
});
