/*
 * Runs the Windows terminal class of the real library on a machine without a Windows console, to
 * show that the inner parts used for closing exist and work together. A named pipe takes the
 * input, a local socket server supplies the output, and a small native module stands between them.
 * One terminal is closed by a call and another ends by itself, and both must deliver their whole
 * text before a single exit.
 */
import { execFileSync } from 'node:child_process';
import { closeSync, mkdtempSync, openSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { createServer, type Socket } from 'node:net';
import os from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { until } from '../../../../test/peers/until';
import { defaultClock } from '../clock';
import type { ConptyLibrary } from './conpty_library';
import type { LocalTerminalExit } from './types';
import { startWindowsPty } from './windows_pty';

const require = createRequire(import.meta.url);

/** The library as it is on Windows, including its reading thread, with a console made of two pipes. */
async function consoleLibrary(folder: string) {
  const conin = join(folder, 'in');
  const conout = join(folder, 'out');
  execFileSync('mkfifo', [conin]);
  // Opening a named pipe for reading and writing at once doesn't wait for another side, as opening
  // it for one direction would.
  const input = openSync(conin, 'r+');
  let console: Socket | undefined;
  const server = createServer((socket) => {
    console = socket.on('error', () => undefined);
    socket.write('ready');
  });
  await new Promise<void>((done) => void server.listen(conout, done));
  let onExit: ((exitCode: number) => void) | null = null;
  /** Ends the program. As on Windows, its exit is reported only once. */
  const end = (exitCode: number, lastWords: string) => {
    console?.end(lastWords);
    onExit?.(exitCode);
    // A later kill of a program that has already ended can't report a second exit, so code 7 in
    // the test isn't followed by 5.
    onExit = null;
  };
  const kill = vi.fn(() => end(5, ' and gone'));
  const module = {
    startProcess: () => ({ fd: -1, pty: 1, conin, conout }),
    connect: (...options: unknown[]) => {
      // The callback for the exit is the last argument, so it is found whatever comes before it.
      onExit = options.at(-1) as typeof onExit;
      return { pid: 1 };
    },
    kill,
  };
  vi.spyOn(os, 'release').mockReturnValue('10.0.22631');
  // The spy replaces the function on the module object that require keeps, so it must be set
  // before the terminal class is used.
  vi.spyOn(require('node-pty/lib/utils'), 'loadNativeModule').mockReturnValue({ module });
  const { WindowsTerminal } = require('node-pty/lib/windowsTerminal') as {
    WindowsTerminal: new (
      ...options: Parameters<ConptyLibrary['spawn']>
    ) => ReturnType<ConptyLibrary['spawn']>;
  };
  const library: ConptyLibrary = { spawn: (...options) => new WindowsTerminal(...options) };
  const close = () => {
    server.close();
    closeSync(input);
    vi.restoreAllMocks();
  };
  return { library, kill, end, close };
}

test('the library has every part that an end needs, and they act in the order that it relies on', async () => {
  const folder = mkdtempSync(join(os.tmpdir(), 'kv-console-'));
  const { library, kill, end, close } = await consoleLibrary(folder);
  const start = () => {
    const launch = {
      executable: 'cmd.exe',
      args: [],
      hostDirectory: '/',
      initialDirectory: '/',
      environment: {},
      platform: 'win32' as const,
    };
    const pty = startWindowsPty(library, launch, 24, 80);
    const seen = { text: '', exits: [] as LocalTerminalExit[], errors: [] as unknown[] };
    pty.onData((text) => {
      seen.text += text;
    });
    pty.onExit((exit) => seen.exits.push(exit));
    pty.onError((error) => seen.errors.push(error));
    return { pty, seen };
  };
  const ended = (exitCode: number, text: string) => ({
    text,
    exits: [{ exitCode, signal: null, outputRead: false }],
    errors: [],
  });

  // The long deadline is switched off, since on this machine the thread alone may take longer to start than
  // the whole end takes on Windows.
  const { schedule } = defaultClock;
  // The 1800 ms limit of an end never fires here, while short timers such as the 10 ms check for
  // the exit code still run.
  vi.spyOn(defaultClock, 'schedule').mockImplementation((callback, milliseconds) =>
    milliseconds > 1000 ? () => {} : schedule(callback, milliseconds),
  );
  const closed = start();
  closed.pty.kill(false);
  // The output has not connected yet, and closing the console before that could block the process,
  // so the kill has to wait.
  expect(kill).not.toHaveBeenCalled();
  await until(() => expect(closed.seen).toEqual(ended(5, 'ready and gone')));
  // The 1 is the console number that startProcess returned, and true asks for the library's own
  // DLL.
  expect(kill).toHaveBeenCalledExactlyOnceWith(1, true);

  const natural = start();
  // Waits for the first output, so that this exit comes after the connection, unlike the case
  // above.
  await until(() => expect(natural.seen.text).toBe('ready'));
  end(7, ' by itself');
  await until(() => expect(natural.seen).toEqual(ended(7, 'ready by itself')));

  close();
  rmSync(folder, { recursive: true });
});
