/*
 * Follows the program as a process through starts, second starts, quits, kills and disks that are
 * full or hang. `start` runs the launcher until it ends and returns its output, while
 * `startProgram` gives a running program with a page to work on. Tests outside the `describe`
 * block get a fresh `home`, and whatever still names that folder in its command line is killed
 * afterwards. The block has a folder and a program of its own, which its tests use in order until
 * the last one ends it. `processes` is what both the clean-up and the checks for leftovers rely
 * on.
 */
import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { BrowserShell } from '../../src/shell/browser/shell';
import { canMount, hungFolder, smallDisk } from '../peers/bad_disks';
import { removeFolder } from '../remove_folder';
import { answerDialog } from './desktop_dialog';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
let home: string;
beforeAll(async () => {
  display = await openDisplay();
});
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kv-life-'));
});
afterEach(() => {
  for (const { pid } of processes()) {
    try {
      // A test that has failed leaves its program running.
      process.kill(pid, 'SIGKILL');
    } catch {
      // It has just followed another one.
    }
  }
  removeFolder(home);
});
afterAll(() => display.close());

const launcher = resolve(import.meta.dirname, '../../bin/kv-term');

/** Runs the launcher to its end; `follow` gets all that it has written whenever there is more. */
function start(
  dataDir: string,
  env: Record<string, string> = {},
  follow?: (output: string, program: ChildProcess) => void,
): Promise<{ status: number; output: string }> {
  return new Promise((done) => {
    // The second argument means nothing to the launcher's tests but can be recognised: a later
    // test looks for it among what a second start hands over.
    const program = spawn(launcher, [`--data-dir=${dataDir}`, '--brought=along'], {
      env: { ...process.env, HOME: home, DISPLAY: display.name, ...env },
    });
    let output = '';
    for (const stream of [program.stdout, program.stderr]) {
      // Pieces may break anywhere, even within a word, so `follow` gets the whole text so far and
      // can search it.
      stream.on('data', (text) => {
        output += text;
        follow?.(output, program);
      });
    }
    // `close` comes after both streams have ended, so the output is complete. A launcher that a
    // signal has killed has no status and counts as -1, which no test takes for a success.
    program.on('close', (status) => done({ status: status ?? -1, output }));
  });
}

/** Live processes that belong to a data folder in this one. */
function processes(folder = home): { pid: number; command: string }[] {
  // Without `-ww` long command lines could be cut off before the folder's name.
  const all = execFileSync('ps', ['-eo', 'pid,stat,args', '-ww'], { encoding: 'utf8' });
  return all.split('\n').flatMap((line) => {
    // A line such as ` 4242 Ssl kv-term --data-dir=/tmp/x` gives 4242, `Ssl` and the rest. The
    // heading and the empty last line do not match; their command stays empty and they drop out.
    const [, pid, state = '', command = ''] = /^ *(\d+) (\S+) +(.*)/.exec(line) ?? [];
    // A zombie has ended and merely waits for its parent to notice. Counted in, it could keep a
    // poll for an empty list from succeeding.
    return command.includes(folder) && !state.startsWith('Z') ? [{ pid: Number(pid), command }] : [];
  });
}

function browserProcess(folder = home): number {
  // The browser passes its own arguments on to helpers, which also carry `--type=`; the main
  // process does not.
  const isBrowser = (command: string) =>
    command.includes('--remote-debugging-pipe') && !command.includes('--type=');
  // Without a browser this is NaN, and one test waits for just that.
  return Number(processes(folder).find(({ command }) => isBrowser(command))?.pid);
}

test('whatever is killed, nothing stays behind and the next start works', async () => {
  const first = await startProgram({ home, display });
  // `pkill node` is how people end a server of theirs.
  expect(readFileSync(`/proc/${first.process.pid}/comm`, 'utf8')).toBe('kv-term\n');
  // This signal can't be handled, so the program has no chance to end its browser; that has to go
  // without being told.
  first.process.kill('SIGKILL');
  await expect.poll(() => processes()).toEqual([]);

  // A display of its own, as closing the shared one would take it from the tests that follow.
  const screen = await openDisplay();
  const second = await startProgram({ home, display: screen });
  screen.close();
  expect(await second.ended).toBe(0);
  await expect.poll(() => processes()).toEqual([]);

  // At once, while the browser of the last run is still leaving.
  const third = await startProgram({ home, display });
  third.process.kill('SIGKILL');
  const fourth = await startProgram({ home, display });
  expect(await fourth.page.evaluate(() => window.settings.get())).toMatchObject({ ok: true });
  await fourth.stop();
});

test("a browser that starts ahead of the program opens nothing by itself, and is in nobody's way", async () => {
  // Longer than the path of a socket may be.
  const deep = join(home, 'deep'.repeat(25));
  const copy = join(deep, 'copy');
  // Outside of the copy, as a Node that belongs to the machine.
  const node = join(deep, 'node');
  for (const folder of ['bin', 'dist']) mkdirSync(join(copy, folder), { recursive: true });
  copyFileSync(launcher, join(copy, 'bin/kv-term'));
  // The first line is the path that the launcher runs as Node, which lets `startWith` put a shell
  // script in its place.
  writeFileSync(join(copy, 'dist/current'), `${node}\n0\n`);
  /** Starts the browser as the last run has left word, with this script in the program's place. */
  const startWith = (script: string) => {
    // The mode takes effect when the file is created. Later calls replace the text and keep the
    // file executable.
    writeFileSync(node, `#!/bin/sh\n${script}`, { mode: 0o755 });
    const env = { ...process.env, HOME: deep, DISPLAY: display.name };
    const command = [join(copy, 'bin/kv-term'), `--data-dir=${join(deep, 'data')}`] as const;
    return spawnSync(command[0], [command[1]], { env, encoding: 'utf8' }).stdout;
  };
  const quit = async (program: Program) => {
    program.process.kill('SIGTERM');
    expect(await program.ended).toBe(0);
    // No browser starts ahead while the last one is still ending.
    const readProfile = () => readdirSync(join(program.dataDir, 'browser'));
    await expect.poll(readProfile).not.toContain('SingletonLock');
  };
  // The browser starts ahead by what an earlier run has left in the data folder, so one full run
  // has to come first.
  await quit(await startProgram({ home: deep, display }));
  // Somebody else may hold the page's port by now.
  const targets = startWith(`printf '{"id":1,"method":"Target.getTargets"}\\0' >&5; sed -z q <&6`);
  // Messages on the browser's pipe end with a NUL byte: `printf` sends one to descriptor 5, and
  // `sed -z q` prints the first reply from descriptor 6 and stops. An empty list means that no
  // page is open.
  expect(targets).toContain('"targetInfos":[]');
  await quit(await startProgram({ home: deep, display }));

  startWith('kill -9 $$');
  await quit(await startProgram({ home: deep, display }));

  const last = await startProgram({ home: deep, display });
  // The flag tells a browser that was started ahead. Its session id must equal its process id,
  // which makes it the leader of its own session. If there were none, `ps` would fail on the word
  // `undefined`.
  const early = processes().find(({ command }) => command.includes('--no-startup-window'));
  // What happens to the terminal that it was started from is no matter of the browser's.
  expect(execFileSync('ps', ['-o', 'sid=', String(early?.pid)], { encoding: 'utf8' }).trim()).toBe(
    String(early?.pid),
  );
  await quit(last);
});

test('a start while the last program is still ending becomes the next one', async () => {
  const first = await startProgram({ home, display });
  // Its window takes its time to close.
  await first.page.evaluate(() => {
    // The timer lets `evaluate` return first; then the loop keeps the page busy for two seconds,
    // and the signal below arrives during the closing that it delays.
    setTimeout(() => {
      const until = Date.now() + 2000;
      while (Date.now() < until);
    });
  });
  first.process.kill('SIGTERM');
  const second = await startProgram({ home, display });
  expect(await first.ended).toBe(0);
  await second.stop();
});

test.runIf(canMount())('a share that hangs keeps no program from being started again', async () => {
  const hung = await hungFolder();
  const first = await startProgram({ home, display });
  // The read is not awaited, because it gets no answer while the folder hangs.
  await first.page.evaluate((folder) => {
    const request = { path: `${folder}/notes`, requestId: crypto.randomUUID() };
    void window.localFile.readText(request);
    // The answer comes when that has reached the system.
    return window.localFile.listDrafts();
  }, hung.path);
  // Another start is about to ask it when it ends.
  const { port } = JSON.parse(readFileSync(join(first.dataDir, 'instance.json'), 'utf8'));
  const asking = connect(port, '127.0.0.1');
  await once(asking, 'connect');
  // Set up before the quit, so that the closing of the connection can't be missed. It shows that
  // the program has let go of its port, and only then does the second start begin.
  const answered = once(asking, 'close');
  // The page may go ahead of its answer.
  await first.page.evaluate(() => window.app.quit()).catch(() => {});
  await answered;
  const second = await startProgram({ home, display });
  // Both programs are alive here: the first is still held by its read, and the second already runs
  // with the same data.
  expect(first.process.exitCode).toBeNull();
  hung.end();
  expect(await first.ended).toBe(0);
  await second.stop();
});

test('a quit is heard at every moment of the start', async () => {
  for (const delay of [0, 100, 200, 400]) {
    let asked = false;
    const quit = await start(join(home, 'quit'), {}, (output, program) => {
      // The window is all that is missing then.
      if (asked || !output.includes('handle register Update:')) return;
      // The output only grows, so the text is found again at each later piece; this keeps the
      // signal to one per start.
      asked = true;
      setTimeout(() => program.kill('SIGTERM'), delay);
    });
    // The delay stands on both sides so that a failure names the round it happened in. A program
    // that simply died of the signal would show -1 and not 0.
    expect({ delay, ...quit }).toMatchObject({ delay, status: 0 });
  }
});

/** Processes that have the file open. */
function holders(file: string): string[] {
  // Entries that are no processes have no `fd` folder, and a descriptor may close between the two
  // reads. Both throw and count as not holding the file.
  return readdirSync('/proc').filter((pid) => {
    try {
      return readdirSync(`/proc/${pid}/fd`).some((fd) => readlinkSync(`/proc/${pid}/fd/${fd}`) === file);
    } catch {
      // No process, or one that has just ended.
      return false;
    }
  });
}

/** In hundredths of a second. */
function processorTime(pid?: number): number {
  // The process name stands in brackets and is cut off first. What remains begins with the third
  // field, so places 11 and 12 are fields 14 and 15, the time spent in the program and in the
  // system: 120 and 30 make 150, or 1.5 seconds.
  const [, fields = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ');
  const [user, system] = fields.split(' ').slice(11, 13).map(Number);
  return (user ?? 0) + (system ?? 0);
}

describe('a program that runs', () => {
  const own = mkdtempSync(join(tmpdir(), 'kv-running-'));
  const given = join(own, 'given');
  let program: Program;
  beforeAll(async () => {
    const mistake = join(own, 'mistake.cjs');
    // Loaded into the program through `NODE_OPTIONS`, this turns each SIGUSR2 into an error that
    // nobody catches.
    writeFileSync(mistake, "process.on('SIGUSR2', () => { throw new Error('a mistake'); });");
    program = await startProgram({
      home: own,
      display,
      env: { NODE_OPTIONS: `--require "${mistake}"` },
      through: ['bash', '-c', `exec 30>"${given}" "$@"`, 'start'],
    });
  });
  afterAll(async () => {
    await program.stop();
    removeFolder(own);
  });

  test('gives none of its children the files that it was started with', () => {
    // Bash opened the file as descriptor 30 and then became the program, which so inherited it.
    // The search covers the program as well as its children.
    expect(holders(given)).toEqual([]);
  });

  test('comes back to the front at a second start, which ends at once', async () => {
    // `xdotool` fails when it finds no visible window, and that failure is read as minimized.
    // Otherwise the result is the window's number, which the last check matches.
    const findWindow = () =>
      display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term').catch(() => 'minimized');
    // A window manager that is busy overlooks it.
    const minimize = () => program.page.evaluate(() => window.app.minimize());
    await expect.poll(() => minimize().then(findWindow), { interval: 1000 }).toBe('minimized');
    expect(await start(program.dataDir)).toMatchObject({ status: 0 });
    await expect.poll(findWindow).toMatch(/^\d+$/);
  });

  test('is said to hang by a second start while it does', async () => {
    program.process.kill('SIGSTOP');
    const { status, output } = await start(program.dataDir, { PATH: '/usr/bin:/bin', DISPLAY: '' });
    // Comes before the checks, so that a failing one does not leave the program stopped for the
    // tests after it.
    program.process.kill('SIGCONT');
    expect(output).toContain('程序已在运行，但没有响应');
    expect(status).toBe(0);
  });

  test('keeps no processor busy with mistakes of which nobody can be told any more', async () => {
    program.process.stdout?.destroy();
    program.process.stderr?.destroy();
    // Signals of one kind that are still pending merge into one, hence the pause after each.
    for (let count = 0; count < 3; count++) {
      program.process.kill('SIGUSR2');
      await sleep(200);
    }
    const before = processorTime(program.process.pid);
    await sleep(2000);
    // Two seconds of an endless loop would cost about 200 hundredths; less than 100 is under half
    // a processor.
    expect(processorTime(program.process.pid) - before).toBeLessThan(100);
  });

  test('ends a browser that no longer answers when it quits', async () => {
    // A stopped process can't react to a request to close, but it can still be killed.
    process.kill(browserProcess(own), 'SIGSTOP');
    program.process.kill('SIGTERM');
    expect(await program.ended).toBe(0);
    await expect.poll(() => processes(own)).toEqual([]);
  });
});

test('what a second start brings waits until somebody listens', async () => {
  const dataDir = join(home, 'early');
  const shell = new BrowserShell([`--data-dir=${dataDir}`]);
  expect(await shell.takeInstanceLock()).toBe(true);
  // The lock is held by the shell in this test's process, so the launcher finds a running program,
  // hands over its arguments and ends. Nobody listens yet: `once` is called after that, and the
  // event must have been kept until then.
  expect(await start(dataDir)).toMatchObject({ status: 0 });
  const [argv] = await once(shell, 'second-instance');
  expect(argv).toContain('--brought=along');
});

/** Lets a program see a disk of its own, where the system allows that. */
const OWN_DISKS = ['--map-root-user', '--mount'];
/**
 * Tried out with `true`, since a system may forbid it. Inside, the user counts as root and may
 * mount, and the mount is not seen outside.
 */
const hasOwnDisks = spawnSync('unshare', [...OWN_DISKS, 'true']).status === 0;

test.skipIf(!hasOwnDisks)('a full disk stops no start, and is named', async () => {
  const first = await startProgram({ home, display });
  await first.page.getByRole('navigation').waitFor();
  first.process.kill('SIGTERM');
  await first.ended;
  // The browser clears its own files away, which would make room again, so they lie elsewhere.
  const script = `mkdir "$HOME/full" && mount -t tmpfs -o size=60m tmpfs "$HOME/full" || exit
    cp -a "$HOME/data/." "$HOME/full"
    mv "$HOME/full/browser" "$HOME/browser" && ln -s "$HOME/browser" "$HOME/full/browser"
    cat /dev/zero > "$HOME/full/fill"
    exec "$0" --data-dir="$HOME/full" 2>&1`;
  // The launcher follows the script and so becomes its `$0`. The `exec` at the end puts it in the
  // shell's place, so that the signal sent below reaches it.
  const program = spawn('unshare', [...OWN_DISKS, 'sh', '-c', script, launcher], {
    env: { ...process.env, HOME: home, DISPLAY: display.name },
  });
  let output = '';
  program.stdout.on('data', (text) => {
    output += text;
  });
  await expect.poll(() => output).toContain('磁盘已满');
  const ended = once(program, 'exit');
  program.kill('SIGTERM');
  await ended;
  expect(output).not.toContain('应用初始化失败');
});

test.runIf(canMount())(
  'what is saved while a new version has no room for its tables outlasts the run',
  async () => {
    const disk = smallDisk('2m');
    mkdirSync(join(home, 'data'));
    symlinkSync(disk.path, join(home, 'data/db'));
    const filler = join(disk.path, 'filler');
    const save = (page: Page, name: string) => page.evaluate((text) => window.command.add(text, 'ls'), name);
    const quit = async (program: Program) => {
      program.process.kill('SIGTERM');
      await program.ended;
    };
    try {
      const before = await startProgram({ home, display });
      await save(before.page, 'before');
      await quit(before);
      const database = new Sqlite(join(disk.path, 'app.db'));
      // Leaves a database as if from before this table existed. The next start has to create it,
      // and `VACUUM` gives the freed space back so that the filler can take it.
      database.exec('DROP TABLE proxies; VACUUM');
      database.close();

      // 4 MiB do not fit on a disk of 2 MiB, so the write has to fail, and by then it has used up
      // the room.
      expect(() => writeFileSync(filler, Buffer.alloc(2 ** 22))).toThrow('ENOSPC');
      // It says so over its window, and has the keys meanwhile.
      const told = answerDialog(display, '磁盘已满', 'key Return');
      const [program] = await Promise.all([startProgram({ home, display }), told]);
      const lock = () =>
        program.page.evaluate(async () => {
          await window.account.setPassword('secret');
          await window.account.login('secret');
          return window.account.setStatus(1);
        });
      await save(program.page, 'full');
      // The lock is refused while the disk is full, and succeeds below once the filler is gone.
      expect(await lock()).toMatchObject({ ok: false });
      rmSync(filler);
      await program.page.evaluate(() => window.account.login('secret'));
      expect(await program.page.evaluate(() => window.account.setStatus(1))).toMatchObject({ ok: true });
      await save(program.page, 'room');
      await quit(program);

      // Read from the file after the program has ended, so that it shows what is really stored:
      // `full`, saved without room, stands in its place between the others, and status 1 is the
      // lock.
      const after = new Sqlite(join(disk.path, 'app.db'));
      const names = after.prepare('SELECT name FROM commands ORDER BY id').pluck().all();
      const isLocked = after.prepare('SELECT status FROM accounts').pluck().get();
      after.close();
      expect([names, isLocked]).toEqual([['before', 'full', 'room'], 1]);
    } finally {
      disk.end();
    }
  },
);

test('what stops the start is said in words', async () => {
  const file = join(home, 'file');
  writeFileSync(file, '');
  const tools = join(home, 'tools');
  mkdirSync(tools);
  // A PATH of just these two tools leaves no dialog program and no browser to be found.
  for (const name of ['dirname', 'readlink']) symlinkSync(`/usr/bin/${name}`, join(tools, name));

  // A folder can't be made below a plain file, whatever rights the user has.
  const unwritable = start(join(file, 'data'));
  await answerDialog(display, '错误提示', 'key Return');
  expect(await unwritable).toMatchObject({ status: 0 });

  const settings = join(home, 'damaged/config.json');
  mkdirSync(dirname(settings));
  writeFileSync(settings, '{"app": {');
  const database = join(home, 'broken/db/app.db');
  mkdirSync(dirname(database), { recursive: true });
  writeFileSync(database, 'no database'.repeat(100));

  const damaged = start(dirname(settings));
  // The window that was warmed up would cover the box.
  const isAlone = () => expect.poll(() => browserProcess()).toBeNaN();
  // The dialog's answer waits until `browserProcess` finds nothing, which it reports as NaN.
  await answerDialog(display, '错误提示', 'key Return', isAlone);
  expect(await damaged).toMatchObject({ status: 0 });

  // Without a dialog program the console has to do.
  const causes: [dataDir: string, env: Record<string, string>, text: string][] = [
    ['/proc/nobody/data', { PATH: tools }, '数据文件夹无法写入：/proc/nobody/data'],
    ['', { PATH: tools }, '请用 --data-dir=文件夹'],
    [join(file, 'data'), { PATH: tools }, `数据文件夹无法写入：${file}`],
    [join(home, 'other'), { PATH: tools }, '找不到可用的浏览器'],
    [join(home, 'other'), { PATH: tools, DISPLAY: '' }, '找不到显示器'],
    [dirname(settings), { PATH: tools }, `${settings} 已损坏`],
    [join(home, 'broken'), { PATH: tools }, `${database} 已损坏`],
  ];
  for (const [dataDir, env, text] of causes) {
    const { status, output } = await start(dataDir, env);
    expect(output).toContain(`应用初始化失败：${text}`);
    expect(status).toBe(0);
  }
  const { output } = await start('/proc/nobody/data', { PATH: tools, LANG: 'en_GB.UTF-8' });
  expect(output).toContain('The data folder can’t be written to: /proc/nobody/data');
  // The damaged settings were read by two starts and are still as they were, neither repaired nor
  // replaced.
  expect(readFileSync(settings, 'utf8')).toBe('{"app": {');
});
