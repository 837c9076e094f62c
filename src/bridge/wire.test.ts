import { expect, test } from 'vitest';
import { decodeMessages, encodeMessages, type Message } from './wire';

const transfer = (messages: Message[]) => encodeMessages(messages).flatMap(decodeMessages);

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
    const [call] = transfer([['call', 1, 'a:b', [value, undefined]]]);
    expect(call).toStrictEqual(['call', 1, 'a:b', [value, undefined]]);
  }
});

test('a large batch is cut into frames and arrives in order', () => {
  const texts = ['a'.repeat(50_000), 'short', 'b'.repeat(50_000), '字'.repeat(200_000), 'last'];
  const messages = texts.map(
    (text, at): Message => (at % 2 ? ['answer', at, text] : ['event', 'ssh', { text }]),
  );
  expect(encodeMessages(messages)).toHaveLength(3);
  expect(transfer(messages)).toStrictEqual(messages);
});
