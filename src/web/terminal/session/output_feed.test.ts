/*
 * Sends the same blocks through the feed and straight to a second emulator, which must end up with
 * equal lines, cursor and scroll position. Further tests cover text below the output, a reset and
 * the page's turns. What arrives while the feed is busy gathers, so the order of calls decides
 * what may be skipped.
 */
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { OutputFeed } from './output_feed';

const SIZE = { rows: 10, cols: 40, scrollback: 50, allowProposedApi: true };

/** All lines that a person could see or scroll to. */
function contents({ buffer: { active } }: Terminal) {
  const lines = Array.from({ length: active.length }, (_, y) => active.getLine(y)?.translateToString(true));
  return { lines, cursor: [active.cursorX, active.cursorY], top: active.viewportY };
}

const count = (from: number, to: number, ends = '\r\n') =>
  Array.from({ length: to - from }, (_, at) => `line ${from + at}${ends}`).join('');

test.each([
  ['a flood of lines', [count(0, 5000), 'prompt$ ']],
  ['a flood in small blocks', Array.from({ length: 400 }, (_, at) => count(at * 20, at * 20 + 20))],
  ['lines that wrap', [`${'long '.repeat(30)}\r\n`.repeat(500), 'end']],
  ['a sequence cut in two before the flood', ['red \x1b[3', `1mfrom here\r\n${count(0, 3000)}end`]],
  [
    'colours and a title within the flood',
    [count(0, 2000), `\x1b[32m\x1b]0;title\x07${count(0, 2000)}`, 'x'],
  ],
  ['line feeds that keep their column', [count(0, 300, '\n'), count(0, 300), count(0, 7, '\n')]],
  ['a part of the screen that scrolls', [`${count(0, 9)}status\x1b[1;9r\x1b[1;1H`, count(0, 3000)]],
  ['wide characters', ['你好 🙂\r\n'.repeat(2000), '完']],
])('%s leaves on screen what it leaves without a short cut', async (_name, blocks) => {
  const [fed, plain] = [new Terminal(SIZE), new Terminal(SIZE)];
  const feed = new OutputFeed(fed);
  await Promise.all(blocks.map((block) => new Promise<void>((taken) => feed.write(block, taken))));
  // Callbacks of skipped text come before the rest is drawn, so this empty write waits for the
  // end.
  await new Promise<void>((taken) => feed.write('', taken));
  for (const block of blocks) await new Promise<void>((taken) => plain.write(block, taken));
  expect(contents(fed)).toEqual(contents(plain));
});

test('what is said below a flood knows where that ends', async () => {
  const fed = new Terminal(SIZE);
  const feed = new OutputFeed(fed);
  const end = () => `${fed.buffer.active.cursorX}\r\n`;
  // Keeps the feed busy, so that the next blocks gather and both endings wait. The first then
  // finds the cursor at column 4, after `half`, and the second at column 0.
  feed.writeWhole(count(0, 3000), () => {});
  for (const block of [count(3000, 6000), 'half']) feed.write(block);
  feed.writeBelow(end);
  feed.writeBelow(end);
  await expect.poll(() => contents(fed).lines.slice(-4)).toEqual(['line 5999', 'half4', '0', '']);
});

test('a reset leaves nothing of what came before it', async () => {
  const [fed, fresh] = [new Terminal(SIZE), new Terminal(SIZE)];
  const feed = new OutputFeed(fed);
  feed.write(`\x1b[?1049h\x1b[?1000h${count(0, 5000)}`);
  feed.write('more');
  // The flood is already with the emulator, which has to undo its modes, while `more` still waits
  // and is dropped.
  feed.interrupt('\x1bc');
  await new Promise<void>((taken) => feed.write('new', taken));
  await new Promise<void>((taken) => fresh.write('new', taken));
  expect(contents(fed)).toEqual(contents(fresh));
  expect(fed.modes).toEqual(fresh.modes);
});

test('what takes the emulator long leaves the page its turns', async () => {
  const feed = new OutputFeed(new Terminal(SIZE));
  let turns = 0;
  const timer = setInterval(() => {
    turns++;
  });
  // These 720,000 characters have no line end, so none are skipped, and they go out in 88 pieces.
  await new Promise<void>((taken) =>
    feed.write('\x1b[2J\x1b[3J\x1b[?1049h\x1b[?1049l'.repeat(30_000), taken),
  );
  clearInterval(timer);
  expect(turns).toBeGreaterThan(3);
});
