/*
 * Types keys into a `TerminalInput` at a chosen pace and checks what gets through to the shell,
 * and in which order. `state` says what the fake transport reports about its session, `see` shows
 * the input a screen, and whatever is sent piles up in `sent`. Time is faked, so the pauses that
 * tell a habit from a considered key pass only when a test advances the clock. Each test begins
 * with a ready shell at its prompt; many then call `start` to play a session that is still on its
 * way.
 */
import { promiseTimeout } from '@vueuse/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TerminalInput } from './terminal_input';

/**
 * The transport reads this at each call, so a test moves the session on by assigning to it.
 */
let state: 'starting' | 'ready' | 'ended';
let sent: string;
let input: TerminalInput;
const reconnect = vi.fn(async () => {});
/**
 * Read only when a paste asks for it, so a test can replace it between two pastes.
 */
let clipboard: Promise<string>;
/** The person's answer to a question about a paste. */
let wantsPaste: Promise<boolean>;

beforeEach(() => {
  vi.useFakeTimers();
  // Lets timers that are set through `window` run on the faked clock, too.
  vi.stubGlobal('window', globalThis);
  reconnect.mockClear();
  state = 'ready';
  sent = '';
  clipboard = Promise.resolve('');
  wantsPaste = Promise.resolve(true);
  makeInput();
});
afterEach(() => vi.useRealTimers());

function makeInput(): void {
  const transport = {
    isReady: () => state === 'ready',
    isStarting: () => state === 'starting',
    isOpening: () => state === 'starting',
    lineKeys: () => 'unknown' as const,
    takesLinesAsText: async () => false,
    findWork: () => [],
    getSessionId: () => '1',
    input: async (text: string) => {
      sent += text;
    },
    resize: async () => {},
    reconnect,
    disconnect: async () => {},
  };
  input = new TerminalInput(transport, () => clipboard, {
    // A no to the question turns the paste into an empty text, the same as a clipboard that gave
    // nothing.
    pasted: async (text) => ((await wantsPaste) ? text : ''),
    typed: (text) => text.replace('记录', '<记录>'),
    // Only this one character is mended, 200 ms after it was typed; for other text there is
    // nothing to wait for.
    mended: (text) => (text === '误' ? promiseTimeout(200).then(() => '正') : undefined),
  });
  // Without a look at a prompt, the input would hold back the first keys.
  input.see(() => '$ ');
}

/** Types ten keys a second. */
async function type(text: string): Promise<void> {
  // Goes by whole characters, and the asynchronous advance also lets promises settle between two
  // keys.
  for (const key of text) {
    input.type(key);
    await vi.advanceTimersByTimeAsync(100);
  }
}
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * Drops what was meant for the session before, then lets the next one begin.
 */
function start(): void {
  input.drop();
  state = 'starting';
}

test.each<[string, () => Promise<void>, string]>([
  [
    'all that is typed for a shell reaches it once it has shown itself, in order',
    async () => {
      await type('ls');
      state = 'ready';
      input.open();
      await type(' -l');
      input.see(() => '');
      // Neither the open session nor an empty screen releases the keys; the prompt does.
      expect(sent).toBe('');
      input.see(() => '$ ');
      await type('a\r');
    },
    'ls -la\r',
  ],
  ...['New password:', '当前的密码：', 'Update now? [Y/n] '].map(
    (question): [string, () => Promise<void>, string] => [
      `what was typed for a shell is no answer to “${question}”, one after a look is`,
      async () => {
        await type('ls');
        state = 'ready';
        input.see(() => question);
        // These keys continue the line begun before the question, so they are dropped with it.
        // After two seconds without a key, `yes` counts as an answer.
        await type(' -la\r');
        await wait(2000);
        await type('yes\r');
      },
      'yes\r',
    ],
  ),
  [
    'nor is what goes on just as the question comes, however long that took',
    async () => {
      await type('ls\r');
      await wait(2000);
      state = 'ready';
      input.see(() => 'New password:');
      // The first line is long past, but these keys follow the question too closely to be an
      // answer to it.
      await type('ls\r');
      await wait(2000);
      await type('yes\r');
    },
    'yes\r',
  ],
  [
    'a program that looks at its terminal while the shell starts has its answer at once, and no more',
    async () => {
      await type('ls');
      state = 'ready';
      // This is the emulator's own reply to a program, not a key, so it overtakes the `ls` that
      // still waits for a prompt.
      input.type('\x1b[?1;2c');
      await wait(10);
      expect(sent).toBe('\x1b[?1;2c');
      input.see(() => '> ');
    },
    '\x1b[?1;2cls',
  ],
  [
    'a shell that shows nothing gets it too',
    async () => {
      await type('ls\r');
      state = 'ready';
      input.open();
      // No screen is ever seen here: once the session is open, the passing of time is enough.
      await wait(1000);
    },
    'ls\r',
  ],
  [
    'what mends a text that was misread comes ahead of the keys behind it',
    async () => {
      state = 'ready';
      input.see(() => '$ ');
      // The slash is typed 100 ms after the misread character and the correction takes 200, so the
      // keys behind it have to wait.
      await type('rm 误/a\r');
      await wait(200);
    },
    'rm 误正/a\r',
  ],
  [
    'a password typed blind is forgotten when the connection asks something',
    async () => {
      await type('secret\r');
      input.forgetEarly();
      await type('ls');
      state = 'ready';
      input.see(() => '$ ');
    },
    'ls',
  ],
  [
    'keys that come between a new page and its old output are not sent later',
    async () => {
      await type('anuary/ol');
      state = 'ready';
      input.missKeys();
      input.see(() => '$ ls 2019/j');
      // `d` and Enter would complete a line whose middle was lost. After a second's pause, the
      // line is cleared and typed anew.
      await type('d\r');
      await wait(1000);
      await type('\x15ls\r');
    },
    '\x15ls\r',
  ],
  [
    'nothing that was typed for a shell that never came reaches the next one',
    async () => {
      await type('secret');
      state = 'ended';
      await type('more\r');
      await wait(1000);
      start();
      await type('ls');
      state = 'ready';
      input.see(() => '$ ');
    },
    'ls',
  ],
  [
    'an interrupt takes back what waits for the shell',
    async () => {
      // The shell has received nothing yet, so the interrupt only removes `rm x` and isn't sent
      // itself.
      await type('rm x\x03ls');
      state = 'ready';
      input.see(() => '$ ');
    },
    'ls',
  ],
])('%s', async (_name, play, expected) => {
  start();
  await play();
  // Gives promises and short timers that are still pending the time to send their text.
  await wait(10);
  expect(sent).toBe(expected);
});

test('only an Enter after a look at the screen starts another session', async () => {
  await type('half a li');
  state = 'ended';
  await type('ne\rls\r');
  await wait(1800);
  // This Enter comes 1.9 seconds after the last key, which is still too soon; the next one follows
  // a pause of two seconds.
  input.type('\r');
  expect(reconnect).not.toHaveBeenCalled();
  await wait(2000);
  input.type('\r');
  expect(reconnect).toHaveBeenCalledOnce();
  expect(sent).toBe('half a li');
});

test('typed text has the form that its shell takes, but where an editor like vi may take it for a command', async () => {
  // Behind Escape and `h`, an editor may be waiting for commands, so the text goes unchanged. `a`
  // may have begun an insertion, and Enter ends the doubt after the second Escape, so the text
  // takes its form again.
  for (const key of ['记录', '\x1b', 'h', '记录', 'a', '记录', '\x1b', '\r', '记录']) input.type(key);
  await wait(10);
  expect(sent).toBe('<记录>\x1bh记录a<记录>\x1b\r<记录>');
});

test.each<[string, () => Promise<void>, string]>([
  ['in mid-line, gets nothing of the rest', () => type('rm ./tmp '), ''],
  ['right behind a line', () => type('cd /tmp\r'), ''],
  [
    'after a look',
    async () => {
      await type('ls\r');
      await wait(1000);
    },
    '-rf old\r',
  ],
])('a shell that a key has put in the place of another one, %s', async (_name, before, expected) => {
  await before();
  input.noteRestartKey();
  start();
  // What went to the first shell doesn't count; from here on `sent` belongs to the second.
  sent = '';
  await type('-rf ');
  state = 'ready';
  input.see(() => '$ ');
  await type('old\r');
  await wait(2000);
  expect(sent).toBe(expected);
  await type('ls\r');
  expect(sent).toBe(`${expected}ls\r`);
});

test('a paste completes no line that has lost its beginning', async () => {
  state = 'ended';
  await type('rm -r /old/');
  state = 'ready';
  clipboard = Promise.resolve('data');
  // The lost `rm -r /old/` makes this paste the rest of a line, so both it and the Enter are
  // dropped. After a second it stands for itself.
  void input.paste();
  await type('\r');
  expect(sent).toBe('');
  await wait(1000);
  void input.paste();
  await wait(200);
  expect(sent).toBe('data');
});

test.each([
  ['what is typed on for a terminal that has closed isn’t run by the next one', 'rm ./tmp ', 'ls\r'],
  ['behind an emptied line, it is meant for the next one', 'rm ./tmp \x15', '-rf old\rls\r'],
])('%s', async (_name, before, expected) => {
  // Two inputs live side by side: the one made here is typed into and closed, and the earlier one
  // gets the keys that follow. The unfinished line of the first decides what the second accepts.
  const next = input;
  makeInput();
  await type(before);
  input.close();
  input = next;
  sent = '';
  await type('-rf old\r');
  await wait(2000);
  await type('ls\r');
  expect(sent).toBe(expected);
});

const never = new Promise<string>(() => {});
const late = <T>(ms: number, answer: T) => new Promise<T>((done) => setTimeout(() => done(answer), ms));

test.each<[string, () => Promise<string>, () => Promise<void>, string]>([
  ['what follows a paste waits for it', () => late(1500, 'a b'), () => type(' c\r'), 'rm a b c\r'],
  [
    'after a paste that has failed nothing runs that was typed on',
    () => late(2000, ''),
    async () => {
      // Forty keys take four seconds, so they go on for two seconds after the paste has failed,
      // and those are dropped as well.
      await type('/old\r'.repeat(8));
      // After a pause the person has seen what happened, and their keys count again.
      await wait(1000);
      await type('x\r');
    },
    'rm x\r',
  ],
  [
    'an Enter out of habit doesn’t run the line without its paste, one after a look does',
    () => late(2000, ''),
    async () => {
      await wait(3000);
      // The paste failed a second ago. That is too short a time for a lone Enter, which would run
      // `rm ` without its argument.
      await type('\r');
      expect(sent).toBe('rm ');
      await wait(2000);
      await type('\r');
    },
    'rm \r',
  ],
  [
    'another paste takes the place of one that has failed, with all that is typed on',
    () => late(0, ''),
    async () => {
      await type('/old');
      // `/old` belonged to the failed paste and goes with it; ` c` waits for the new one.
      clipboard = late(50, 'a b');
      void input.paste();
      await type(' c\r');
    },
    'rm a b c\r',
  ],
  [
    'after a no only what was typed before the question is dropped',
    () => {
      // The no comes after 500 ms. `/old` is typed before it and dropped, while `x` at 700 ms
      // already counts.
      wantsPaste = late(500, false);
      return late(0, 'a b');
    },
    async () => {
      await type('/old');
      await wait(300);
      await type('x\r');
    },
    'rm x\r',
  ],
  [
    'two pastes with a key between them are two, however fast they come',
    () => late(100, 'a b'),
    async () => {
      input.type(' ');
      void input.paste();
      input.type('.');
      await type('bak\r');
    },
    'rm a b a b.bak\r',
  ],
  ['an interrupt ends the wait at once', () => never, () => type('x\x03ls\r'), 'rm \x03ls\r'],
  [
    'a text that comes after an interrupt is not pasted',
    () => late(500, 'late'),
    () => type('\x03ls\r'),
    'rm \x03ls\r',
  ],
])('%s', async (_name, answer, play, expected) => {
  // Each case has this unfinished command on the line when the paste begins, so a wrongly released
  // Enter would show in `sent`.
  await type('rm ');
  clipboard = answer();
  void input.paste();
  await play();
  await wait(3000);
  expect(sent).toBe(expected);
});

test('what is typed and pasted while a command takes the line comes behind it, in order', async () => {
  clipboard = late(50, 'pasted');
  const taken = input.takeLine(async () => {
    // The command moves the clock itself, so the clipboard's 50 ms pass while the line is still
    // taken. The paste nevertheless keeps its place between `a` and `b`.
    await wait(1000);
    input.send('command\r');
  });
  const next = input.takeLine(async () => input.send('next\r'));
  input.type('a');
  void input.paste();
  input.type('b');
  await Promise.all([taken, next]);
  await wait(200);
  expect(sent).toBe('command\rnext\rapastedb');
});

test('an interrupt goes at once, and calls off the commands that haven’t gone, as another session does', async () => {
  const run = async (signal: AbortSignal) => {
    await wait(1000);
    // The signal is checked after the wait, since the interrupt comes while the command is under
    // way.
    if (!signal.aborted) input.send('command\r');
  };
  const taken = [input.takeLine(run), input.takeLine(run)];
  input.type('a');
  input.type('\x03');
  input.type('b');
  // One turn of the microtask queue is enough for the interrupt, whereas `b` waits until the
  // commands have let go of the line.
  await Promise.resolve();
  expect(sent).toBe('\x03');
  await Promise.all(taken);
  await wait(10);
  expect(sent).toBe('\x03b');

  const left = input.takeLine(run);
  // The `drop` in here calls off the command, so it doesn't reach the new session.
  start();
  state = 'ready';
  input.see(() => '$ ');
  await left;
  await wait(10);
  expect(sent).toBe('\x03b');
});
