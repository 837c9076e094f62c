/*
 * Runs real shells in the program's terminals and checks which processes are left after a tab is
 * closed, the page reloaded, or the program quit or killed. The page keeps a map of tabs that its
 * terminal events fill, and openTab gives a handle that reads this map and types into the session.
 * Process ids are printed by the shells themselves, read from the terminal's text and then watched
 * from here. Tests call start first, which goes on with the running program unless it has ended or
 * options are given.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { LocalTerminalEvent } from '../../src/types/local_terminal';
import { alive, follow } from '../peers/processes';
import { until } from '../peers/until';
import { makePlainShellDefault } from './plain_shell';
import { type Display, openDisplay, type Program, type ProgramOptions, startProgram } from './program';

/** What a terminal's tab makes of its events. */
interface Tab {
  sessionId: string;
  text: string;
  cwd: string | null;
  exit: Extract<LocalTerminalEvent, { type: 'exit' }> | null;
}

declare global {
  interface Window {
    tabs: Map<string, Tab>;
  }
}

let display: Display;
let folder = '';
let program: Program;
/** Tests go on in one program until one has ended it. */
let running = false;
beforeAll(async () => {
  display = await openDisplay();
  // To a shell all of this could mean something.
  folder = join(
    realpathSync(mkdtempSync(join(tmpdir(), 'kv-local-'))),
    '中文 \' " $(touch a) `touch b`; c & d',
  );
  mkdirSync(folder);
});
afterAll(async () => {
  await program.stop();
  display.close();
  rmSync(join(folder, '..'), { recursive: true });
});

/** The program with a plain shell as its default, so that no one's own settings matter. */
async function start(options?: ProgramOptions): Promise<void> {
  // Options always lead to a new program, as those of a running one can't be changed.
  if (running && !options) return;
  await program?.stop();
  program = await startProgram({ display, ...options });
  running = true;
  // Covers every way to end, so after a quit or a kill the next test gets a new program from
  // start.
  program.process.once('exit', () => {
    running = false;
  });
  await followTerminals();
  await makePlainShellDefault(program.page);
}

/**
 * The map and its listener live in the page and are lost with it, so this has to be called again
 * after a reload.
 */
const followTerminals = () =>
  program.page.evaluate(() => {
    window.tabs = new Map();
    window.local_terminal_callbacks.on((event) => {
      const tab = window.tabs.get(event.requestId);
      // Events of sessions that were not opened by openTab have no entry and are passed over.
      if (!tab) return;
      if (event.type === 'cwd') tab.cwd = event.cwd;
      if (event.type === 'exit') tab.exit = event;
      if (event.type !== 'data') return;
      tab.text += event.data;
      const { sessionId, sequence } = event;
      void window.localTerminal.acknowledgeOutput({ sessionId, sequence });
    });
  });

async function openTab(profileId: string | null = null) {
  const requestId = await program.page.evaluate(
    async ([profileId, workingDirectory]) => {
      const requestId = crypto.randomUUID();
      const tab = { sessionId: '', text: '', cwd: null, exit: null };
      // Entered before the call, since output may come ahead of its answer. The map holds this
      // same object, so the session id that is set later shows there too.
      window.tabs.set(requestId, tab);
      const size = { rows: 24, cols: 80 };
      const answer = await window.localTerminal.start({ requestId, profileId, workingDirectory, ...size });
      if (!answer.ok) throw new Error(String(answer.code));
      tab.sessionId = answer.data.sessionId;
      return requestId;
    },
    [profileId, folder] as const,
  );
  // Gives a copy as of now; a tab that was read earlier doesn't change with later events.
  const state = () => program.page.evaluate((id) => window.tabs.get(id) as Tab, requestId);
  const type = async (line: string) => {
    const { sessionId } = await state();
    const answer = await program.page.evaluate((params) => window.localTerminal.input(params), {
      sessionId,
      data: `${line}\r`,
    });
    expect(answer).toEqual({ ok: true, data: null });
  };
  return {
    state,
    type,
    /** Waits until the terminal shows the text; gives what stands in its brackets. */
    async read(text: RegExp): Promise<string> {
      let found: string | undefined;
      await until(async () => {
        found = text.exec((await state()).text)?.[1];
        expect(found, String(text)).toBeDefined();
      });
      return found ?? '';
    },
    async close(force: boolean) {
      const { sessionId } = await state();
      return program.page.evaluate((params) => window.localTerminal.disconnect(params), {
        target: { sessionId },
        force,
      });
    },
  };
}

/** A shell at its prompt with a job in the background; gives both ids. */
async function openBusyTab() {
  const tab = await openTab();
  // The prompt has to be the end of the text, so the shell is ready for input.
  await tab.read(/(\$|#) $/);
  await tab.type('sleep 999 & echo "pids=$$ $!."');
  // The typed line is echoed too, but has dollar signs where this asks for digits. The full stop
  // makes sure that the last number has arrived whole.
  const pids = (await tab.read(/pids=(\d+ \d+)\./)).split(' ').map(Number);
  return { ...tab, pids };
}

/**
 * Processes may take a moment to go, so the check is repeated until none is left.
 */
const noneLeft = (left: () => number[]) => until(() => expect(left()).toEqual([]));

test('every shell of the machine starts in its folder, and the tab follows it', async () => {
  await start();
  const list = await program.page.evaluate(() => window.localTerminal.listProfiles());
  if (!list.ok) throw new Error(String(list.code));
  const shells = list.data.profiles.filter(({ source }) => source === 'detected').map(({ name }) => name);
  // Only shells that this machine has are asked for; arrayContaining allows further ones.
  const installed = ['bash', 'zsh', 'sh'].filter((name) => existsSync(`/bin/${name}`));
  expect(shells).toEqual(expect.arrayContaining(installed));

  const tab = await openTab();
  await until(async () => expect((await tab.state()).cwd).toBe(folder));
  await tab.type('cd ..');
  await until(async () => expect((await tab.state()).cwd).toBe(join(folder, '..')));
  const { sessionId } = await tab.state();
  const back = await program.page.evaluate((params) => window.localTerminal.changeDirectory(params), {
    sessionId,
    path: folder,
  });
  expect(back).toEqual({ ok: true, data: null });
  await until(async () => expect((await tab.state()).cwd).toBe(folder));
  // A shell that had read the folder's name as code would have run the two touch commands in it
  // and made these files.
  for (const name of ['a', 'b']) expect(existsSync(join(folder, name))).toBe(false);
});

test('closing a tab ends its jobs and nothing of another', async () => {
  await start();
  const [closed, other] = [await openBusyTab(), await openBusyTab()];
  const left = follow(closed.pids);
  expect(await closed.close(false)).toEqual({ ok: true, data: null });
  await noneLeft(left);
  // The shell and its background job, both still running.
  expect(alive(other.pids)).toHaveLength(2);
  expect((await closed.state()).exit).toMatchObject({ state: 'stopped', outputComplete: true });
});

test('a reload leaves nothing behind that no pane shows', async () => {
  await start();
  const tabs = [await openBusyTab(), await openBusyTab()];
  const left = follow(tabs.flatMap(({ pids }) => pids));
  // Read before the reload, which wipes the map.
  const ended = await Promise.all(tabs.map(async (tab) => (await tab.state()).sessionId));
  await program.page.evaluate(() => location.reload());
  // The old page has the map and the new one doesn't yet, so this can't be met by the page that is
  // about to go.
  await program.page.waitForFunction(() => !window.tabs && window.localTerminal);
  await followTerminals();
  const list = await program.page.evaluate(() => window.localTerminal.listSessions());
  if (!list.ok) throw new Error(String(list.code));
  expect(list.data.filter(({ sessionId }) => ended.includes(sessionId))).toEqual([]);
  await noneLeft(left);
});

test('a quit with many terminals leaves nothing behind but what is meant to go on', async () => {
  await start();
  const tabs = await Promise.all(Array.from({ length: 20 }, openBusyTab));
  const last = await openTab();
  // nohup makes the job ignore the hangup that ends the others, so it has to outlive the program.
  await last.type('nohup sleep 999 & echo "pid=$!."');
  const lasting = Number(await last.read(/pid=(\d+)\./));
  const left = follow(tabs.flatMap(({ pids }) => pids));
  // Listens before the exit is asked for, as the event could otherwise be missed.
  const ended = once(program.process, 'exit');
  await program.page.evaluate(() => void window.app.exit());
  await ended;
  await noneLeft(left);
  expect(alive([lasting])).toEqual([lasting]);
  // Nothing else ends the job that was meant to last.
  process.kill(lasting);
});

test('a killed program takes its terminals along', async () => {
  await start();
  const tabs = [await openBusyTab(), await openBusyTab()];
  // Only the shells are followed, not their background jobs. SIGKILL can't be caught, so the
  // program has no chance to end anything itself.
  const left = follow(tabs.flatMap(({ pids: [shell = 0] }) => [shell]));
  program.process.kill('SIGKILL');
  await noneLeft(left);
});

// Only root can start another user's program here.
test.runIf(process.getuid?.() === 0)("another user's program ends with its tab", async () => {
  // A root program inside a terminal, with the parts exchanged: this program may not signal others.
  await start({ through: ['setpriv', '--bounding-set=-kill', '--inh-caps=-kill', '--'] });
  const tab = await openTab();
  await tab.read(/(\$|#) $/);
  // setpriv becomes sh and sh becomes sleep, each in the same process. $PPID is therefore the
  // tab's own shell and $$ the later sleep; the single quotes keep the outer shell from filling
  // them in.
  await tab.type(`setpriv --reuid=65534 --clear-groups sh -c 'echo "pids=$PPID $$."; exec sleep 999'`);
  const left = follow((await tab.read(/pids=(\d+ \d+)\./)).split(' ').map(Number));
  expect(await tab.close(false)).toEqual({ ok: true, data: null });
  await noneLeft(left);
});
