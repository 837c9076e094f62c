/*
 * Checks that messages survive the trip through `encodeMessages` and `decodeMessages`. Each test
 * sends its messages through `transfer`, which turns byte frames into text and decodes the frames
 * in order with one shared `pieces` array, since a packed list's pieces arrive in frames before
 * their message.
 */
import { expect, test } from 'vitest';
import { PackedList, piecesOf } from '../types/packed_list';
import { decodeMessages, encodeMessages, type Message } from './wire';

function transfer(messages: Message[]): Message[] {
  const pieces: unknown[][] = [];
  const texts = encodeMessages(messages).map((frame) =>
    typeof frame === 'string' ? frame : new TextDecoder().decode(frame),
  );
  return texts.flatMap((text) => decodeMessages(text, pieces));
}

test('every value arrives as what it was', () => {
  // One repeat is 6 UTF-16 units, so this is 3000 long and travels after the head, line feeds
  // included. With a lone surrogate added it must stay quoted instead.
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
  // The first three texts pass 65536 together, the 200000 characters fill a second frame, and
  // 'last' gets the third.
  expect(encodeMessages(messages)).toHaveLength(3);
  expect(transfer(messages)).toStrictEqual(messages);
});

test('packed lists arrive as the lists, each in its message', () => {
  const lists = [1000, 0, 1].map((length) => Array.from({ length }, (_, at) => ({ name: `字 ${at}` })));
  const [long, none, short] = lists.map((list) => new PackedList(piecesOf(list)));
  expect(
    transfer([
      ['answer', 1, { ok: true, data: long }],
      ['answer', 2, 'between'],
      ['answer', 3, [none, short]],
    ]),
  ).toStrictEqual([
    ['answer', 1, { ok: true, data: lists[0] }],
    ['answer', 2, 'between'],
    ['answer', 3, lists.slice(1)],
  ]);
});
