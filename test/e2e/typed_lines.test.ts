/*
 * Starts a real SSH server and the program, then types and pastes into various shells and compares
 * what the shell really ran with the line that was meant. The proof is mostly a file: each typed
 * line ends in a redirect into a temporary folder, and the test reads that file back, while the
 * screen only tells when to go on. The whole suite runs once in a terminal on the server and once
 * in a local one. Tests share that one terminal, so each must leave its inner shell with `exit`,
 * or the next would type into the wrong one.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { label } from './label';
import { makePlainShellDefault } from './plain_shell';
import { letTimePass, type Program, startProgram } from './program';

/** What a shell runs is the line that the person has typed and pasted. */
let program: Program;
let page: Page;
let server: SshServer;

beforeAll(async () => {
  [server, program] = await Promise.all([startSshServer(), startProgram()]);
  page = program.page;
  server.trustIn(program.dataDir);
  await makePlainShellDefault(page);
  await page.evaluate(async (key) => {
    await window.settings.setExplorerPosition('hidden');
    await window.terminal.add({ ...key, name: '工作机', osType: 0 });
  }, accessByKey(server));
  await page.reload();
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop()]);
});

/**
 * Rows are drawn with no-break spaces, which are turned into plain ones so that patterns can be
 * written with ordinary spaces.
 */
const shows = (text: RegExp) =>
  until(async () =>
    expect((await page.locator('.xterm-rows:visible').innerText()).replaceAll('\u00a0', ' ')).toMatch(text),
  );
const copy = (text: string) => page.evaluate((copied) => navigator.clipboard.writeText(copied), text);

/** Presses the keys that are named, and gives each other text as a person's keys or their input method do. */
async function type(...parts: string[]): Promise<void> {
  for (const part of parts) {
    // Named keys are pressed, text with a non-ASCII character goes in whole without key events,
    // and the rest is typed key by key. `Control+w` is pressed, `记录` inserted, `rm -r ` typed.
    // `Shift+Insert` isn't among the names and would be typed as letters.
    if (/^(?:Control\+.|Enter|Escape|Backspace|ArrowLeft)$/.test(part)) await page.keyboard.press(part);
    else if (/\P{ASCII}/u.test(part)) await page.keyboard.insertText(part);
    else await page.keyboard.type(part);
  }
}

describe.each([
  ['a server', () => page.getByRole('treeitem', { name: '工作机' }).dblclick()],
  [
    'this machine',
    () =>
      page
        .getByRole('button', { name: label('word.localTerminal') })
        .first()
        .dblclick(),
  ],
])('on %s', (_name, open) => {
  let folder = '';
  beforeAll(async () => {
    await open();
    await shows(/[$#]\s*$/);
    folder = mkdtempSync(join(tmpdir(), 'kv-typed-'));
    // `mkdtempSync` opens the folder to its owner alone, but the server's shell may run as another
    // user and has to write there.
    chmodSync(folder, 0o777);
  });
  afterAll(() => rmSync(folder, { recursive: true }));

  /** Has another shell read the lines, until it is left. */
  async function startShell(command: string): Promise<void> {
    await letTimePass(page);
    // `env -i` drops the login shell's environment, so a locale is set only where the command
    // itself sets one. The fixed prompt is what the next step waits for.
    await type(`cd ${folder}; clear; env -i HOME=$HOME TERM=$TERM PS1='in> ' ${command}`, 'Enter');
    // Not the one before, which has a command behind its prompt.
    await shows(/^in> *$/m);
  }
  // Until the file exists the value is `false`, which equals no text, so the wait goes on. A file
  // that the redirect has created but not yet filled is waited for as well.
  const written = (name: string, text: string) =>
    until(() => {
      const file = join(folder, name);
      expect(existsSync(file) && readFileSync(file, 'utf8')).toBe(text);
    });

  // Each row has a shell, the keys, and what `echo` must print. In `echo one two`, Control+w cuts
  // `two`, the Chinese goes in, and Control+y puts `two` back behind it. In vi mode, Escape leaves
  // the cursor on the `c` of `Abc`, `r` replaces it with `记`, and `A` appends `录`.
  test.each([
    // What ends a bar of progress looks like the prompt of zsh.
    ['bash --norc', ["ls -d ~/data; printf '99%%\\r\\e[K'", 'Enter', 'echo rm -r ', '记录'], 'rm -r 记录'],
    // There the marks of a paste would be commands.
    ['env LANG=C.UTF-8 bash --norc -o vi', ['echo rm abc', 'Escape', 'h', '记录', 'A', '记录'], 'rm abc记录'],
    ['env LANG=C.UTF-8 bash --norc -o vi', ['echo Abc', 'Escape', 'r', '记', 'A', '录'], 'Ab记录'],
    // Without a locale it takes what it can't read for any character.
    ['zsh -f', ['touch backup', 'Enter', 'echo rm -r ', '记录'], 'rm -r 记录'],
    ['env LANG=C.UTF-8 zsh -f', ['echo one two', 'Control+w', '记录', 'Control+y'], 'one 记录two'],
    ['env LANG=C.UTF-8 RPROMPT=% zsh -f', ['echo one two', 'Control+w', '记录', 'Control+y'], 'one 记录two'],
    ['sh', ['echo rm -r ', '记录'], 'rm -r 记录'],
  ])('%s runs %j as it reads', async (shell, keys, line) => {
    await startShell(shell);
    await type(...keys, ' > ran', 'Enter', 'exit', 'Enter');
    await written('ran', `${line}\n`);
  });

  test.each([
    ['bash --norc', true],
    ['env LANG=C.UTF-8 bash --norc', true],
    // It shows the bytes.
    ['zsh -f', false],
    ['env LANG=C.UTF-8 zsh -f', true],
    [
      `fish --no-config -C 'set -g fish_autosuggestion_enabled 0; function fish_prompt; echo "in> "; end'`,
      true,
    ],
  ])('%s takes typed Chinese for the same name, whatever was pressed before it', async (shell, isShown) => {
    await startShell(shell);
    // As many letters as the name has bytes: each could stand for any letter.
    await type('touch backup', 'Enter');
    // All rounds share one shell, so each also meets what the last one left behind. Escape with
    // Backspace deletes the word `a`; two ArrowLeft put the cursor before `/x`. Every round has
    // its own file, `ran0` to `ran4`, so an older result can't pass for a new one.
    for (const [at, [keys, line]] of (
      [
        [['rm -r '], 'rm -r 记录'],
        [['rm -r ', 'Escape'], 'rm -r 记录'],
        [['rm logs/', 'Escape', 'Escape'], 'rm logs/记录'],
        [['rm a', 'Escape', 'Backspace'], 'rm 记录'],
        [['rm /x', 'ArrowLeft', 'ArrowLeft'], 'rm 记录/x'],
      ] as const
    ).entries()) {
      await type('echo ', ...keys, '记录');
      if (isShown) await shows(new RegExp(`> echo ${line} *$`, 'm'));
      // After the arrow keys the cursor stands inside the line, and without Control+e the redirect
      // would land before `/x`.
      await type('Control+e', ` > ran${at}`, 'Enter');
      await written(`ran${at}`, `${line}\n`);
    }
    await type('rm ran*; exit', 'Enter');
  });

  test('a line that zsh goes on with in a second row is copied whole', async () => {
    await startShell('env LANG=C.UTF-8 zsh -f');
    await type('echo c$COLUMNS', 'Enter');
    await shows(/^c\d+/m);
    const columns = Number(/^c(\d+)/m.exec(await page.locator('.xterm-rows:visible').innerText())?.[1]);
    // The row ends behind `releases/`, within a wide character, and behind one.
    for (const [room, name] of [
      [0, 'old'],
      [1, '记录'],
      [2, '记录'],
    ] as const) {
      const start = 'in> rm -r ';
      // The prompt with `rm -r ` and `/releases/` take 10 cells each. In 80 columns, room 0 gives
      // 60 letters and a full row; room 1 leaves one cell, too few for a wide character; room 2
      // fits `记` and sends `录` to the next row.
      const path = `${'x'.repeat(columns - room - `${start}/releases/`.length)}/releases/`;
      await type(`rm -r ${path}`, name);
      await shows(new RegExp(`${name.slice(-1)} *$`));
      const row = page.locator('.xterm-rows:visible > div', { hasText: 'releases' }).last();
      await until(async () => {
        // Emptied before each try, so that an earlier copy can't pass.
        await copy('');
        await row.click({ clickCount: 3, position: { x: 5, y: 5 }, force: true });
        await type('Control+c');
        expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(`${start}${path}${name}`);
      });
      // zsh drops the whole line here, so the `rm` is never run.
      await type('Control+u');
    }
    await type('exit', 'Enter');
  });

  test.each(['bash --norc', 'zsh -f', 'sh'])(
    'in %s a hurried person’s pastes are all there',
    async (shell) => {
      await startShell(shell);
      await copy('name');
      await letTimePass(page);
      await type('echo ', 'Control+v', ' ', 'Control+v', '.bak > pasted', 'Enter');
      await written('pasted', 'name name.bak\n');
      await type('rm pasted; exit', 'Enter');
    },
  );

  test.each(['Control+v', 'Shift+Insert'])('%s pastes once, however long it is held', async (keys) => {
    const [modifier = '', key = ''] = keys.split('+');
    await startShell('bash --norc');
    await copy('name');
    await type('echo ');
    // `down` without `up` makes each further press a repeat, as a held key does. The file decides,
    // since the pattern on the screen would also match a name pasted twice.
    await page.keyboard.down(modifier);
    for (let times = 0; times < 3; times++) {
      await letTimePass(page);
      await page.keyboard.down(key);
      await shows(/^in> echo name/m);
    }
    await page.keyboard.up(key);
    await page.keyboard.up(modifier);
    await type(' > held', 'Enter');
    await written('held', 'name\n');
    await type('rm held; exit', 'Enter');
  });

  test('after a refused paste the next line runs whole', async () => {
    await startShell('sh');
    await copy('echo one\necho two\n');
    await letTimePass(page);
    await type('Control+v');
    await page.getByRole('dialog').waitFor();
    await type('Escape');
    await page.getByRole('dialog').waitFor({ state: 'hidden' });
    // Had `echo two` stayed at the prompt, the file would read `twoecho next`.
    await type('echo next > refused', 'Enter', 'exit', 'Enter');
    await written('refused', 'next\n');
  });
});
