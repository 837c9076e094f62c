/*
 * Kills the browser's network process three times while a terminal prints 30,000 numbered lines,
 * and checks that they all come back once and in order. The typing loop runs inside the page and
 * keeps its progress in `window.echo`, which the test reads from outside to time the kills. The
 * shell is replaced by `cat` with echo off, so what is typed comes back once.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { until } from '../peers/until';
import { makePlainShellDefault } from './plain_shell';
import { browserOf, type Program, startProgram } from './program';

declare global {
  interface Window {
    echo: { sent: number; text: string };
  }
}

let program: Program;
beforeAll(async () => {
  program = await startProgram();
  await makePlainShellDefault(program.page);
});
afterAll(() => program.stop());

const LINES = 30_000;

/** The browser starts it again by itself, and breaks every connection of its pages with it. */
async function killNetworkProcess(): Promise<void> {
  const browser = String(await browserOf(program.process));
  // `pgrep` fails when nothing matches. The empty text then becomes 0, which the wait below takes
  // as not started yet.
  const find = () =>
    program.display.run('pgrep', '-s', browser, '-f', 'network.mojom.NetworkService').catch(() => '');
  const pid = Number(await find());
  process.kill(pid, 'SIGKILL');
  await until(async () => expect(Number(await find())).toSatisfy((next) => next > 0 && next !== pid));
}

test('when the browser starts its network process anew, a terminal that is typed into and prints much loses nothing', async () => {
  const { page } = program;
  // Not awaited here, since the kills must fall into the running loop. It gives an empty text or
  // the first error.
  const failure = page.evaluate(async (lines) => {
    const requestId = crypto.randomUUID();
    window.echo = { sent: 0, text: '' };
    window.local_terminal_callbacks.on((event) => {
      if (event.requestId !== requestId || event.type !== 'data') return;
      window.echo.text += event.data;
      const { sessionId, sequence } = event;
      void window.localTerminal.acknowledgeOutput({ sessionId, sequence });
    });
    const shell = { requestId, profileId: null, workingDirectory: null, rows: 24, cols: 80 };
    const started = await window.localTerminal.start(shell);
    if (!started.ok) return started.error;
    const { sessionId } = started.data;
    const type = (data: string) => window.localTerminal.input({ sessionId, data });
    // The typed command may itself be echoed, but there a semicolon follows `ready`. Only the
    // output of `printf` has a line end after it.
    await type('stty -echo; printf "%s\\n" ready; exec cat\r');
    while (!window.echo.text.includes('ready\r\n')) await new Promise((turn) => setTimeout(turn, 10));
    window.echo.text = '';
    while (window.echo.sent < lines) {
      // Ten lines are sent without waiting for one another, so their order has to survive calls
      // that overlap.
      const calls = Array.from({ length: 10 }, () => type(`${window.echo.sent++} ${'x'.repeat(300)}\r`));
      for (const answer of await Promise.all(calls)) if (!answer.ok) return answer.error;
    }
    return '';
  }, LINES);
  // The kills come after more than 6,000, 15,000 and 24,000 lines.
  for (const part of [0.2, 0.5, 0.8]) {
    await until(async () =>
      expect(await page.evaluate(() => window.echo?.sent ?? 0)).toBeGreaterThan(part * LINES),
    );
    await killNetworkProcess();
  }
  expect(await failure).toBe('');
  // Only whole lines count: a number, a space and exactly 300 letters. A torn line is missing from
  // the list.
  const numbers = () =>
    page.evaluate(() => window.echo.text.match(/^\d+(?= x{300}\r$)/gm)?.map(Number) ?? []);
  await until(async () => expect(await numbers()).toHaveLength(LINES));
  expect(await numbers()).toEqual(Array.from({ length: LINES }, (_, at) => at));
});
