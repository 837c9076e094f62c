/*
 * Checks how `readEventStream` finds events in bytes that are cut at any place, what it gives back
 * at the end, and when it gives up on an endless body.
 */
import { expect, test } from 'vitest';
import { readEventStream } from './event_stream';

async function* cut(text: string, size: number) {
  const bytes = Buffer.from(text);
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
}

const STREAM =
  ': keep-alive\r\n\r\nevent: delta\r\ndata: {"text":"你好，é 😀"}\r\n\r\n  data:second  \n\ndata: last\ndata: late';

// Pieces of 1 or 2 bytes split `你`, which takes three in UTF-8, so the decoder has to keep the
// beginning of a character for the next chunk.
test.each([1, 2, 3, 7, 1000])('each event stands alone, in pieces of %i bytes', async (size) => {
  const events: string[] = [];
  // `push` gives the new length, so 4 is never reached and the stream runs out by itself.
  const rest = await readEventStream(cut(STREAM, size), (data) => events.push(data) === 4);
  expect(events).toEqual(['{"text":"你好，é 😀"}', 'second', 'last']);
  expect(rest).toEqual({ lastLine: 'data: late', plainText: '' });

  const first: string[] = [];
  expect(await readEventStream(cut(STREAM, size), (data) => first.push(data) === 2)).toBeUndefined();
  expect(first).toHaveLength(2);

  const plain = '{\n"answer": "整体"\n}';
  const whole = await readEventStream(cut(plain, size), () => false);
  expect(whole).toMatchObject({ lastLine: '}', plainText: plain });
});

test('a stream that never ends is given up, and so is an event without an end', async () => {
  const endless = (text: string) =>
    (async function* () {
      const chunk = Buffer.from(text);
      for (;;) yield chunk;
    })();
  await expect(readEventStream(endless('x'.repeat(2 ** 20)), () => false)).rejects.toThrow('内容过长');
  // The empty event keeps `plainText` empty and each line ends, so nothing piles up: only the
  // limit of 256 MiB for all bytes stops this stream.
  const signsOfLife = `: ${'x'.repeat(2 ** 16)}\n`.repeat(16);
  await expect(readEventStream(endless(`data:\n${signsOfLife}`), () => false)).rejects.toThrow('内容过长');
});
