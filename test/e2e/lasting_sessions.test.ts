/*
 * Drives the program's page against a peer SSH server and checks that shell sessions outlive the
 * page that shows them. The tests share one program, one server and the variable `page`, and they
 * run in order: the set-up opens the server's session, the second test opens the local one, and
 * later tests count on both. Whenever the page or its browser goes down, a test puts what
 * `nextPage` returns into `page`, which the helpers read at each call. The shell variable A, set
 * once per session, shows that an answer comes from the old shell and not from a fresh one.
 */
import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { label } from './label';
import { makePlainShellDefault } from './plain_shell';
import { browserOf, letTimePass, nextPage, type Program, startProgram } from './program';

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
  await page.getByRole('treeitem', { name: '工作机' }).dblclick();
  await paneWith('tester$').waitFor();
  // The terminal also shows the command as it was typed, but that holds `$A-$((6*7))` and not
  // `here-42`, so the wait ends when the shell has worked it out.
  await run('A=here; echo $A-$((6*7))', 'here-42');
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop()]);
});

const paneWith = (text: string | RegExp) => page.locator('.pane:visible').filter({ hasText: text });

const show = (name: string) => page.locator('.tab-card', { hasText: name }).click();

/** Types into whatever has the focus, and waits until some terminal on screen shows the answer. */
async function run(command: string, answer: string): Promise<void> {
  // Keys that follow a loss without a look at the screen go nowhere.
  await letTimePass(page);
  await page.keyboard.type(`${command}\n`);
  await paneWith(answer).first().waitFor();
}

test('keys for a server that answers nothing are held back, and the session goes on once it does', async () => {
  server.freeze();
  // This key is what goes unanswered and brings up the notice. It also begins a shell comment: if
  // the next keys did get through, `#touch never` would run nothing but would be seen on screen.
  await page.keyboard.type('#');
  const notice = page.getByText('线路没有回应');
  await notice.waitFor();
  await page.keyboard.type('touch never\n');
  server.thaw();
  await notice.waitFor({ state: 'hidden' });
  // The `#` reached the shell after the thaw. The backspaces remove it, or the rest would be a
  // comment without an answer.
  await run('\b\becho $A-$((7*7))', 'here-49');
  expect(await paneWith('never').count()).toBe(0);
});

/** A command on the server and one here, in a window that has lost its page since. */
async function expectSameSessions(): Promise<void> {
  // Starts from the server's tab and comes back to it, so that calls can follow one another.
  // `here-42` and `local-42` are old output and show that the screen is restored; the new sums
  // need A from the living shell.
  await paneWith('here-42').waitFor();
  await run('echo $A-$((8*8))', 'here-64');
  await show('本机终端');
  await paneWith('local-42').waitFor();
  await run('echo $A-$((9*9))', 'local-81');
  await show('工作机');
}

async function killBrowser(): Promise<void> {
  process.kill(await browserOf(program.process), 'SIGKILL');
}

/**
 * A function, because a locator kept from before a crash would still belong to the dead page.
 */
const crashNotice = () => page.getByText(label('layout.crashed'));

test('a page that is reloaded, one that crashes and a browser that does leave the sessions as they are', async () => {
  await page
    .getByRole('button', { name: label('word.localTerminal') })
    .first()
    .dblclick();
  await paneWith(/[#$] /).waitFor();
  await run('A=local; echo $A-$((6*7))', 'local-42');
  // From the first moment of the next page on, until `run`: nobody looks at it.
  await page.addInitScript(() => {
    // The script runs in each document that this page loads. The mark outlives the reload and is
    // removed at its first use, so the clock stands still for one load and not for the second
    // reload below.
    if (sessionStorage.getItem('time') !== 'stands') return;
    sessionStorage.removeItem('time');
    const now = performance.now();
    performance.now = () => now;
  });
  await page.evaluate(() => sessionStorage.setItem('time', 'stands'));
  await page.reload();
  await paneWith('local-42').waitFor();
  // Typed on from before: its beginning is lost, and the rest is no command.
  await page.keyboard.type('cho rest-$((7*7))\n');
  await run('echo $A-$((7*7))', 'local-49');
  expect(await paneWith('rest-').count()).toBe(0);
  await show('工作机');

  await page.reload();
  await expectSameSessions();
  expect(await crashNotice().count()).toBe(0);

  const devtools = await page.context().newCDPSession(page);
  // Listens before the crash is ordered, as the event could otherwise pass unheard. The order
  // itself is not awaited, since a dead page may owe its reply.
  const crashed = page.waitForEvent('crash');
  void devtools.send('Page.crash').catch(() => {});
  await crashed;
  page = await nextPage(program);
  await crashNotice().waitFor();
  await paneWith('here-42').waitFor();
  await letTimePass(page);
  // By the keyboard itself, and without a click: keys of the debugger arrive in any case.
  await program.display.run('xdotool', 'type', 'echo $A-$((5*5))\n');
  await paneWith('here-25').waitFor();
  await expectSameSessions();

  await killBrowser();
  page = await nextPage(program);
  await crashNotice().waitFor();
  await expectSameSessions();
});

/** The page answers nobody any more, from the next moment on. */
const hang = () =>
  page.evaluate(
    () =>
      void setTimeout(() => {
        // On a timer, so that `evaluate` has its answer before the loop begins; otherwise that
        // call would never return.
        for (;;);
      }),
  );

test('a page that hangs comes anew for whoever starts the program again, however often', async () => {
  const crashed = page.waitForEvent('crash');
  await hang();
  const { dataDir, home, display } = program;
  const launcher = resolve(import.meta.dirname, '../../bin/kv-term');
  const env = { ...process.env, HOME: home, DISPLAY: display.name };
  // Goes round twice, once per letter, and each launcher has to end before the next one starts.
  for (const _ of 'ab') await promisify(execFile)(launcher, [`--data-dir=${dataDir}`], { env });
  await crashed;
  page = await nextPage(program);
  await crashNotice().waitFor();
  await expectSameSessions();
});

test('a page that hangs as the program is to end comes anew, and then asks about what runs', async () => {
  await show('本机终端');
  await letTimePass(page);
  await page.keyboard.type('sleep 997\n');
  // At once: nobody has looked at the terminal since.
  await page.keyboard.press('Control+Shift+W');
  const question = () => page.getByRole('dialog', { name: label('extra.ending.title') });
  await question().waitFor();
  await page.keyboard.press('Escape');
  await question().waitFor({ state: 'hidden' });

  const crashed = page.waitForEvent('crash');
  await hang();
  program.process.kill('SIGINT');
  await crashed;
  page = await nextPage(program);
  await crashNotice().waitFor();
  await paneWith('sleep 997').waitFor();
  // The page can answer again, and this second signal gets the question that a hanging page could
  // not show.
  program.process.kill('SIGINT');
  await question().waitFor();
  await question()
    .getByRole('button', { name: label('word.cancel') })
    .click();
  await paneWith('sleep 997').click();
  await letTimePass(page);
  await page.keyboard.press('Control+C');
  await show('工作机');
});

test('after a crash the lock comes first, and then every pane as it was, without old questions answered anew', async () => {
  // `\e[c` asks the terminal what it is, and `read` swallows the reply up to its final `c`. If the
  // restored screen put the question again, a second reply would land as typed text in whatever
  // runs then.
  await run("printf '\\e[c'; read -rsd c; echo asked-$((6*7))", 'asked-42');
  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => page.locator('.pane:visible').count()).toBe(2);
  await page.locator('.pane:visible').last().filter({ hasText: 'tester$' }).waitFor();
  await run('vim -u NONE -i NONE', 'VIM - Vi IMproved');
  // The `i` puts Vim into insert mode, and the rest is text. Vim stays in that mode across the
  // crash.
  await page.keyboard.type('ieditor-text');
  await paneWith('editor-text').waitFor();
  const isLocked = await page.evaluate(async () => {
    await window.account.get();
    await window.account.setPassword('secret');
    await window.account.login('secret');
    return (await window.account.setStatus(1)).ok;
  });
  expect(isLocked).toBe(true);

  await killBrowser();
  page = await nextPage(program);
  const field = page.locator('input[type=password]');
  await field.waitFor();
  expect(await page.locator('.pane').count()).toBe(0);
  // Nothing of what runs can be seen yet.
  program.process.kill('SIGINT');
  const question = page.getByRole('dialog', { name: label('extra.ending.title') });
  await question.getByRole('button', { name: label('word.cancel') }).click();
  await question.waitFor({ state: 'hidden' });
  // The sessions are refused by the program itself and not just left out of the page.
  expect(await page.evaluate(() => window.workspace.takeOver())).toMatchObject({ code: 'APP_LOCKED' });
  await field.fill('secret');
  await field.press('Enter');
  await paneWith('editor-text').waitFor();
  await letTimePass(page);
  await page.keyboard.type('-goes-on');
  await paneWith('editor-text-goes-on').waitFor();
  await page.keyboard.press('Escape');
  await run(':q!', 'tester$');
  // Back to the first pane: A was set in its shell, and the shell of the split knows nothing of
  // it.
  await page.keyboard.press('Alt+ArrowLeft');
  await run('echo $A-$((5*5))', 'here-25');
});
