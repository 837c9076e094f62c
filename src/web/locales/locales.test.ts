/*
 * Checks that the English and Hong Kong catalogues offer the same paths as zh-CN, with the same
 * placeholder names. The path types come from zh-CN alone, so a text lacking elsewhere would still
 * compile and show its bare path on screen.
 */
import { expect, test } from 'vitest';
import enUS from './en-US';
import zhCN from './zh-CN';
import zhHK from './zh-HK';

/**
 * Groups nest to any depth; the leaves are texts.
 */
type Group = { [key: string]: string | Group };

/** Lists all paths, with the names of the values that their texts take. */
function outline(group: Group, path = ''): string[] {
  return Object.entries(group).flatMap(([key, text]) => {
    // The dot is added here, so `trust` and then `changed` give the prefix `trust.changed.` for
    // the keys below. An empty group yields no entry.
    if (typeof text !== 'string') return outline(text, `${path}${key}.`);
    // `matchAll` needs the `g` flag. Only `{name}` counts, so the `$0` and `$1` in the editor's
    // counter are not seen as values.
    const names = [...text.matchAll(/\{(\w+)\}/g)].map(([, name]) => name);
    // Repeats are dropped and names sorted, since word order differs between languages. The zh-CN
    // `trust.changed.text` has `{server}` once and `{what}` twice, and becomes `trust.changed.text
    // server what`.
    return `${path}${key} ${[...new Set(names)].sort().join(' ')}`;
  });
}

test.each([
  ['en-US', enUS],
  ['zh-HK', zhHK],
])('%s has the texts of zh-CN, with the same values in them', (_, texts) => {
  // Arrays are compared in order, so groups and keys must also stand in the same order as in
  // zh-CN.
  expect(outline(texts)).toEqual(outline(zhCN));
});
