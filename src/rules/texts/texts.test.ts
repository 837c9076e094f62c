/*
 * Checks the merged table of texts and how `textOf` fills in values. The first test compares the
 * placeholders across languages, which the types don't do, and the second one passes a value that
 * looks like replacement syntax.
 */
import { expect, test } from 'vitest';
import { TEXTS, textOf } from './index';

/**
 * Repeated names count once and sorting removes their order, since a translation may place its
 * values differently. A text without placeholders gives null from `match`, which `Set` turns into
 * an empty list.
 */
const namesIn = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort();

// `TextValues` takes the names from the first text alone. A name that stands just in a translation
// would compile, and then be looked up without a value.
test('every language has the same values in a text', () => {
  // Arrays can't be compared with `!==`, so both lists are joined into strings first.
  const uneven = Object.entries(TEXTS).filter(([, [first, ...others]]) =>
    others.some((text) => String(namesIn(text)) !== String(namesIn(first))),
  );
  // Comparing with an empty list makes a failure print the uneven entries along with their codes.
  expect(uneven).toEqual([]);
});

// In a replacement string, `$&` would stand for the matched `{name}`. `textOf` passes a function
// to `replace`, whose result is inserted literally, and the braces within the value aren't
// searched again.
test('a value is put in as it is', () => {
  expect(textOf('en-US', 'NAME_TAKEN', { name: '$&{name}' })).toBe('$&{name} already exists');
});
