import { expect, test } from 'vitest';
import { decodeMessages, encodeMessages } from './wire';

test('every value arrives as what it was', () => {
  const long = 'ab\n字😀'.repeat(500);
  const values = [
    undefined,
    null,
    Number.NaN,
    Number.POSITIVE_INFINITY,
    9_007_199_254_740_993n,
    new Uint8Array([0, 1, 255]),
    '\ud800',
    `${long}\ud800`,
    long,
    [undefined, { nested: [undefined, long, { deep: Number.NaN }], text: 'plain' }],
    { '\u0001': 'text', length: 3, more: undefined },
  ];
  for (const value of values) {
    const [call] = decodeMessages(encodeMessages([['call', 1, 'a:b', [value, undefined]]]));
    expect(call).toStrictEqual(['call', 1, 'a:b', [value, undefined]]);
  }
  expect(
    decodeMessages(
      encodeMessages([
        ['event', 'ssh', { data: long }],
        ['answer', 2, long],
      ]),
    ),
  ).toStrictEqual([
    ['event', 'ssh', { data: long }],
    ['answer', 2, long],
  ]);
});
