/*
 * Drives one program against two SSH servers, a real one and a scripted one whose password can
 * change, and checks what happens to terminals, tabs, files and servers as they are opened, split,
 * moved, refused and closed. The tests share one page and run in order: shell variables, open tabs
 * and the number of ended shells carry over from one to the next. Sessions are told apart by what
 * their shells remember, and the real server's log shows which shells have ended.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Script, type ScriptedServer, startScriptedServer } from '../peers/scripted_ssh';
import { accessByKey, accessTo, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { dropFromDesktop } from './desktop_drop';
import { label } from './label';
import { beginAnew, type Program, startProgram } from './program';

let program: Program;
let page: Page;
let server: SshServer;
let changing: ScriptedServer;
/** Its password changes during a test. */
const script: Script = { shell: (channel) => channel.write('ready> ') };

beforeAll(async () => {
  [server, changing, program] = await Promise.all([
    startSshServer(),
    startScriptedServer(script),
    startProgram(),
  ]);
  page = program.page;
  // Needs the program's data directory, so it comes after the start. With it the real server opens
  // without a question under its usual address, while the scripted one asks for trust first.
  server.trustIn(program.dataDir);
  await page.evaluate(
    async ([key, password]) => {
      // Files beside the terminals have sessions too, which would be counted here.
      await window.settings.setExplorerPosition('hidden');
      await window.terminal.add({ ...key, name: '工作机', osType: 0 });
      await window.terminal.add({ ...password, name: '换密码', osType: 0 });
      // Each run appends 42 to `A`, so a second run would leave a trace: `left` becomes `left42`,
      // then `left4242`.
      await window.command.add('谁', 'A=$A$((6*7))\necho "[$A]"');
    },
    [accessByKey(server), accessTo(changing)] as const,
  );
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop(), changing.close()]);
});

const openHost = (name: string) => page.getByRole('treeitem', { name }).dblclick();
/**
 * The anchors keep `终端` from also matching `终端1`. Only visible tabs count, because the tabs of
 * other open servers stay in the page.
 */
const tab = (name: string) =>
  page.locator('[data-workspace-tab]:visible', { hasText: new RegExp(`^${name}$`) });
const tabs = () => page.locator('[data-workspace-tab]:visible').allTextContents();
const panes = () => page.locator('.pane:visible');
const paneWith = (text: string) => panes().filter({ hasText: text });
const handle = (text: string) => paneWith(text).getByRole('img', { name: label('terminal.split.move') });
/** Shells that have ended; commands have no terminal. A connection gives a number anew once its session is closed. */
function ended(): number {
  // Takes the port and id from each line that starts a shell on a pts, then looks for the closing
  // of the same pair after that line only. Without the cut, an id given anew would count as ended
  // because of its earlier closing. The `\b` keeps id 1 from matching id 10.
  const log = server.log();
  const shells = log.matchAll(/ on pts\/\d+ for \S+ from \S+ (port \d+ id \d+)/g);
  const isOver = ([, session]: string[], from: number) =>
    new RegExp(`Close session: .* ${session}\\b`).test(log.slice(from));
  return [...shells].filter((shell) => isOver(shell, shell.index)).length;
}

/** Types into whatever has the focus, and waits until some terminal on screen shows the answer. */
async function run(command: string, answer: string): Promise<void> {
  await page.keyboard.type(`${command}\n`);
  await paneWith(answer).first().waitFor();
}

/** Opens a tab, and waits until its terminal takes commands. */
async function openByKey(key: string): Promise<void> {
  await page.keyboard.press(key);
  // Exactly one visible pane with nothing but a prompt means that the former terminal is out of
  // sight and the new shell is ready. Typing earlier could reach the wrong one.
  await expect.poll(() => panes().allInnerTexts()).toEqual([expect.stringMatching(/^tester\$\s*$/)]);
}

// Each shell gets its own value of `A`. A session that was replaced on the way would have lost it
// and answer `-moved` instead of `right-moved`.
test('terminals keep their sessions while they are split, moved to a tab of their own and merged again', async () => {
  await openHost('工作机');
  await paneWith('tester$').waitFor();
  await run('A=left; echo $A-$((6*7))', 'left-42');
  await page.keyboard.press('Control+Shift+D');
  await expect.poll(() => panes().count()).toBe(2);
  // The new pane exists before its shell does, so the prompt is awaited before anything is typed.
  await panes().last().filter({ hasText: 'tester$' }).waitFor();
  await run('A=right; echo $A-$((6*7))', 'right-42');

  await paneWith('right-42').hover();
  await handle('right-42').dragTo(page.locator('.tab-row:visible'));
  await expect.poll(tabs).toEqual(['终端', '终端1']);
  await run('echo $A-moved', 'right-moved');
  expect(await panes().count()).toBe(1);

  // The theme changes while the left terminal is in the tab out of sight; both terminals must
  // still answer afterwards.
  await page
    .getByRole('button', { name: label('setting.theme.toggleTo', { theme: label('setting.theme.dark') }) })
    .click();
  await tab('终端1').dragTo(tab('终端'));
  await expect.poll(tabs).toEqual(['终端']);
  await run('echo $A-merged', 'right-merged');
  // Moves the focus to the pane on the left, which the value of `A` in the answer confirms.
  await page.keyboard.press('Alt+ArrowLeft');
  await run('echo $A-$((7*7))', 'left-49');

  // A drop near the upper edge puts the left terminal above the other one, so both then share an x
  // and differ in y.
  await handle('left-49').dragTo(paneWith('right-merged'), { targetPosition: { x: 300, y: 5 } });
  await until(async () => {
    const left = await paneWith('left-49').boundingBox();
    const right = await paneWith('right-merged').boundingBox();
    // A pane without a box can't pass by accident: if both are missing, the x values agree, but 0
    // < 0 is false, and the wait goes on.
    expect([left?.x, (left?.y ?? 0) < (right?.y ?? 0)]).toEqual([right?.x, true]);
  });
  // Splitting, moving and merging have ended no shell on the server.
  expect(ended()).toBe(0);
});

test('a drag that is broken off closes the tab that it had opened, and the terminal has the keys', async () => {
  await openByKey('Control+Shift+T');
  await run('A=other; echo $A-$((6*7))', 'other-42');
  await tab('终端').click();
  await paneWith('left-49').hover();
  await handle('left-49').hover();
  // The drag is done by hand so that it can stop halfway: holding the pointer over the other tab
  // brings that tab to the front, and Escape comes before the button is let go. The release must
  // then drop nothing.
  await page.mouse.down();
  await tab('终端1').hover();
  await paneWith('other-42').waitFor();
  await page.keyboard.press('Escape');
  await page.mouse.up();
  // `left-64` shows both that the first tab is in front again and that its left terminal has the
  // focus, as `run` types into whatever has it.
  await run('echo $A-$((8*8))', 'left-64');
  await tab('终端1')
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  await expect.poll(tabs).toEqual(['终端']);
  await run('echo $A-$((9*9))', 'left-81');
  // Only the shell of the closed tab has ended; later tests count on from this 1.
  await until(() => expect(ended()).toBe(1));
});

test('open files go where they are wanted, and the terminal makes room for them', async () => {
  const toggle = () => page.getByRole('button', { name: label('word.files'), exact: true }).click();
  const setPosition = (position: string) =>
    page.evaluate((wanted) => window.settings.setExplorerPosition(wanted), position);
  // A part without a box counts as standing at 0, 0.
  const corner = async (part: string) => {
    const { x, y } = (await page.locator(part).and(page.locator(':visible')).first().boundingBox()) ?? {};
    return [x ?? 0, y ?? 0] as const;
  };
  // Reduces the distance to a direction: [1, 0] means files to the right at the same height, [0,
  // 1] files below with the same left edge. If neither part has a box, the result is [0, 0], which
  // matches neither.
  const offset = async () => {
    const [files, terminal] = [await corner('.sftp-explorer'), await corner('.terminal-pane')];
    return [Math.sign(files[0] - terminal[0]), Math.sign(files[1] - terminal[1])];
  };
  // More lines than the window holds, so that scrolling to the top takes the last one off the
  // screen. Only rows in view are in the page, which is why the text becomes detached.
  await run('seq 300; echo $((300 + 1))-end', '301-end');
  await page.keyboard.press('Control+Shift+Home');
  await paneWith('301-end').waitFor({ state: 'detached' });
  await toggle();
  await setPosition('right');
  await expect.poll(offset).toEqual([1, 0]);
  // Whoever reads further up goes on there.
  expect(await paneWith('301-end').count()).toBe(0);
  await setPosition('bottom');
  await expect.poll(offset).toEqual([0, 1]);

  // Side by side with those of this machine they can be compared, however low the window.
  const local = page.getByRole('button', { name: label('word.localFiles'), exact: true });
  await local.click();
  await page.locator('.local-file-browser').getByText('data', { exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('sftpFiles.uploadToRemote'), disabled: false }).waitFor();
  await page.keyboard.press('Escape');
  // Closes the local files and then the remote ones again, because the next tests use the same
  // workspace.
  await local.click();
  await setPosition('hidden');
  await toggle();
});

test('a saved command runs in all terminals, and once', async () => {
  await page.getByRole('button', { name: label('terminal.commandPane.quickCommand') }).click();
  // The command line is looked for together with `:focus`, so waiting for it also checks that
  // typing would reach it.
  const [picker, saved, text] = [
    page.getByRole('button', { name: label('terminal.commandPane.commonCommand') }),
    page.getByRole('treeitem', { name: '谁' }),
    page.getByLabel(label('terminal.commandPane.commandLine'), { exact: true }).and(page.locator(':focus')),
  ];
  await picker.hover();
  await saved.waitFor();
  // What the pointer alone has opened goes first, and what was typed stays.
  await page.keyboard.press('Escape');
  await saved.waitFor({ state: 'hidden' });
  await text.waitFor();
  // Takes the pointer off the button, so that the next hover enters it afresh and opens the list
  // again.
  await page.mouse.move(0, 0);
  await picker.hover();
  await saved.click();
  await page.getByText(label('terminal.commandPane.scope.currentWindow')).filter({ visible: true }).click();
  await page.getByRole('option', { name: label('terminal.commandPane.scope.allSessions') }).click();
  expect(await findBarriers(page)).toEqual([]);
  // Choosing the scope moves the focus to a list; the keys below work only once it is back in the
  // command line.
  await text.waitFor();
  // The key is held a little too long.
  for (const key of ['Control', 'Enter', 'Enter']) await page.keyboard.down(key);
  // The second `down` of Enter without an `up` is a repeat of the held key and must not send the
  // command again.
  for (const key of ['Enter', 'Control']) await page.keyboard.up(key);
  await paneWith('[left42]').waitFor();
  await paneWith('[right42]').waitFor();
  await page.keyboard.press('Escape');
});

test('the key that closes takes the terminal, then the tab; the server stays and offers a new one', async () => {
  await paneWith('[left42]').click();
  await page.keyboard.press('Control+Shift+W');
  // The shell of the tab closed earlier and the left one make 2.
  await until(() => expect(ended()).toBe(2));
  // The focus has passed to the remaining terminal. Its answer also proves that the saved command
  // ran once: after two runs it would be `right4242-still`, which doesn't contain `right42-still`.
  await run('echo $A-still', 'right42-still');
  await page.keyboard.press('Control+Shift+W');
  // This machine's workspace has the same text, unseen, when a server was opened before its first terminal.
  await page.getByText(label('terminal.workspaceEmpty.title')).filter({ visible: true }).waitFor();
  await until(() => expect(ended()).toBe(3));
  // Typed on for the terminal that has gone.
  await page.keyboard.type(' -f old.log\n');
  await page.keyboard.press('Tab');
  await page.locator('button:focus', { hasText: label('word.terminal') }).waitFor();
  // Enter presses the button that Tab has just reached, and the shortcut then opens a second tab.
  // Both stay open for a later test.
  for (const key of ['Enter', 'Control+Shift+T']) {
    await openByKey(key);
    await run('echo $((6*7))-new', '42-new');
  }
});

test('a refused login asks for a new password; without one only the refused terminal goes', async () => {
  await openHost('换密码');
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await paneWith('ready>').waitFor();
  // The server was started with this same object, so the change holds from the next login on. The
  // connection that is already open goes on, while the split needs a login and is refused.
  script.password = 'changed';
  await page.keyboard.press('Control+Shift+D');
  const form = page.getByRole('dialog', { name: label('terminal.monitor.failed.authAction') });
  await form.getByText(label('extra.terminal.authFailedNotice', { name: '换密码' })).waitFor();
  await form.getByRole('button', { name: label('word.cancel') }).click();
  // Cancelling removes the pane that was refused and leaves the first with its session.
  await expect.poll(() => panes().count()).toBe(1);
  await paneWith('ready>').waitFor();

  const addTerminal = page.getByRole('button', { name: label('terminal.addTab.terminal') });
  await addTerminal.click();
  await form.getByLabel(label('word.password'), { exact: true }).fill('changed');
  // Taken before the form is sent, so that the later slice holds only the logins that follow from
  // it.
  const before = changing.logins.length;
  await form.getByRole('button', { name: label('word.connectUnsaved') }).click();
  const cards = page.locator('.tab-card', { hasText: '换密码' });
  // A password that isn't saved gives the server a second card of its own instead of a tab in the
  // first.
  await expect.poll(() => cards.count()).toBe(2);
  await paneWith('ready>').waitFor();
  await cards
    .last()
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
  await expect.poll(() => cards.count()).toBe(1);
  // Back on the first card there is still one tab: the terminal with the unsaved password had not
  // been added here.
  await cards.click();
  expect(await tabs()).toEqual(['终端']);
  // The saved password, which is the old one, isn't tried again.
  expect(changing.logins.slice(before)).toEqual(['password']);

  await addTerminal.click();
  await form.waitFor();
  // Leads to the old password, which is ready to be typed over.
  await page.keyboard.press('Control+F6');
  // Typing replaces the old password, and Enter sends the form. This time the terminal joins the
  // same workspace as a second tab.
  await page.keyboard.type('changed\n');
  await paneWith('ready>').waitFor();
  expect(await tabs()).toEqual(['终端', '终端1']);
});

test('a login that servers share is corrected where it was refused, and they go on when it is deleted', async () => {
  await page.evaluate(
    async ([host, port]) => {
      // The scripted server has wanted `changed` since the test before, so the shared login with
      // `old` is refused at first.
      await window.terminalCredential.add('部署', 0, 'me', 'old', '', '', 'shared');
      const login = { auType: 2, credentialId: 'shared', osType: 0, proxyType: 0 };
      await window.terminal.add({ ...login, host, port, name: '共用登录' });
    },
    [changing.host, changing.port] as const,
  );
  await openHost('共用登录');
  const form = page.getByRole('dialog', { name: label('terminal.monitor.failed.authAction') });
  await form.getByRole('button', { name: label('global.handel1') }).click();
  const login = page.getByRole('dialog', { name: label('setting.login.model.title2') });
  await login.getByLabel(label('word.password'), { exact: true }).fill('changed');
  await login.getByRole('button', { name: label('word.ok') }).click();
  // The editor of the login opens over the form; only when it has gone can the form be saved,
  // which tries again with the corrected login.
  await login.waitFor({ state: 'hidden' });
  await form.getByRole('button', { name: label('word.save') }).click();
  await paneWith('ready>').waitFor();
  // What watches the server is let in as well, and finds that no command runs there.
  const monitor = page.getByRole('button', { name: label('terminal.monitor.Monitor') });
  await monitor.click();
  await page
    .getByRole('complementary', { name: label('terminal.monitor.Monitor') })
    .getByText('无法启动监控命令')
    .waitFor();
  await monitor.click();

  await page.getByRole('button', { name: label('header.command') }).click();
  await page.getByRole('button', { name: label('setting.login.title'), exact: true }).click();
  await page
    .getByRole('row', { name: '部署' })
    .getByRole('button', { name: label('word.delete') })
    .click();
  await page.getByRole('button', { name: label('setting.login.operation.delete.tit') }).click();
  await page.getByText(label('setting.login.empty.title')).waitFor();
  await page.getByRole('button', { name: label('word.terminal'), exact: true }).click();
  // A terminal opened after the deletion still gets in, so the server doesn't depend on the shared
  // entry any more.
  await page.getByRole('button', { name: label('terminal.addTab.terminal') }).click();
  await expect.poll(tabs).toEqual(['终端', '终端1']);
  await paneWith('ready>').waitFor();
});

test('a locked key asks for its passphrase until it is right, which brings the terminal, its files and other servers with the key', async () => {
  const { port, user, lockedKey } = server;
  const { privateKey, passphrase } = lockedKey;
  // `localhost` and `127.1` both lead to the one server on this machine, but as different hosts.
  // Each therefore gets its own question of trust, although the key is the same.
  await page.evaluate(
    async (access) => {
      await window.settings.setExplorerPosition('bottom');
      // By another name, as a server is saved once for each login.
      await window.terminal.add({ ...access, host: 'localhost', name: '锁住的钥匙' });
      await window.terminal.add({ ...access, host: '127.1', name: '同一把钥匙' });
    },
    { port, user, privateKey, auType: 1, osType: 0, proxyType: 0 },
  );
  const form = page.getByRole('dialog', { name: label('terminal.monitor.failed.authAction') });
  const phrase = form.getByLabel(label('word.keyPassphrase'), { exact: true });
  await openHost('锁住的钥匙');
  await form.getByText('请填写私钥密码').waitFor();
  // A hurried person has opened it before the form was there.
  await page.getByRole('treeitem', { name: '同一把钥匙' }).dispatchEvent('dblclick');
  await paneWith('请填写私钥密码').waitFor();
  // A wrong passphrase leaves the form open with its message. The right one unlocks the key for
  // both servers: the second isn't asked for it, and only the questions of trust remain.
  await phrase.fill('wrong');
  await form.getByRole('button', { name: label('word.save') }).click();
  await form.getByText('私钥密码不正确').waitFor();
  await phrase.fill(passphrase);
  await form.getByRole('button', { name: label('word.save') }).click();
  const question = page.getByRole('dialog', {
    name: label('trust.unknown.title'),
  });
  const trust = question.getByRole('button', { name: label('trust.unknown.trust') });
  await question.filter({ hasText: `localhost:${port}` }).waitFor();
  // Where the second half of a double click on the first question would go.
  const pressed = trust.evaluate(async (button, next) => {
    const { x, y } = button.getBoundingClientRect();
    while (!button.closest('[role=dialog]')?.textContent?.includes(next))
      await new Promise(requestAnimationFrame);
    return document.elementFromPoint(x + 5, y + 5)?.closest('button')?.textContent;
  }, `127.1:${port}`);
  await trust.click();
  // No button lies there, so a double click on the first answer can't also answer the second
  // question unread.
  expect(await pressed).toBeUndefined();
  await trust.click();
  await paneWith('tester$').waitFor();
  // The second server is in front; the first must have got its terminal too.
  await page.locator('.tab-card', { hasText: '锁住的钥匙' }).click();
  await paneWith('tester$').waitFor();
  const path = page.locator('.file-pane:visible').getByRole('button', { name: label('word.path') });
  // The files show the home folder of the server, so they were let in with the unlocked key as
  // well.
  await expect.poll(() => path.getAttribute('title')).toBe(server.home);
  // Hidden again, as files have sessions of their own.
  await page.evaluate(() => window.settings.setExplorerPosition('hidden'));
  for (const name of ['锁住的钥匙', '同一把钥匙'])
    await page
      .locator('.tab-card', { hasText: name })
      .getByRole('button', { name: label('word.closeTab') })
      .click();
});

test('a server that is opened again while it still closes keeps its new terminal', async () => {
  const card = page.locator('.tab-card', { hasText: '工作机' });
  await card.click();
  await paneWith('42-new').waitFor();
  // Two tabs are open, from the button and from the shortcut. Opening the server while it closes
  // makes 3, and once the server answers, the closing takes the old two and leaves 1.
  const before = await tabs();
  // It can't say yet whether something runs there.
  server.freeze();
  await card.getByRole('button', { name: label('word.closeTab') }).click();
  await openHost('工作机');
  await expect.poll(async () => (await tabs()).length).toBe(before.length + 1);
  server.thaw();
  await expect.poll(async () => (await tabs()).length).toBe(1);
  await paneWith('tester$').waitFor();
  await run('echo $((6*7))-again', '42-again');
});

test('with every server closed, the last ones are a click away', async () => {
  for (const name of ['共用登录', '换密码', '工作机']) {
    const card = page.locator('.tab-card', { hasText: name });
    await card.getByRole('button', { name: label('word.closeTab') }).click();
    // The scripted one can't say whether something runs there.
    if (name !== '工作机') await page.getByRole('button', { name: label('extra.ending.confirm') }).click();
    await card.waitFor({ state: 'hidden' });
  }
  await page.getByRole('heading', { name: label('terminal.recentConnections') }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  // More text may follow the name in the button, so only its beginning is matched.
  await page.getByRole('button', { name: /^共用登录/ }).waitFor();
  await page.getByRole('treeitem', { name: '共用登录' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.delete') }).click();
  await page.getByRole('button', { name: label('word.deleteServer') }).click();
  // Deleting a server takes it from the list of recent ones as well, while the others can still be
  // opened from there.
  await page.getByRole('button', { name: /^共用登录/ }).waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /^工作机/ }).click();
  await paneWith('tester$').waitFor();
});

test('ten lines of a terminal stay in a small window, whatever is opened below it and in whatever font', async () => {
  await page.evaluate(async () => {
    const saved = await window.settings.getTerminalTheme();
    if (!saved.ok) throw new Error(saved.error);
    const { settings } = saved.data;
    await window.settings.setTerminalTheme({ ...settings, font: { ...settings.font, size: 24 } });
  });
  await beginAnew(page);
  await openHost('工作机');
  await page.setViewportSize({ width: 800, height: 600 });
  // Each row of the terminal is one child element, so counting them gives the lines that fit.
  const lines = () => page.locator('.xterm-rows:visible').first().locator('> *').count();
  const texts = ['word.files', 'terminal.commandPane.quickCommand', 'transferTaskPanel.title'] as const;
  // The first round opens each part in turn. The second comes back to those that had to give way
  // to a later one; those still open are skipped.
  for (const text of [...texts, ...texts]) {
    const button = page.locator('.quick-command-bar:visible').getByRole('button', { name: label(text) });
    const isOn = () =>
      button.evaluate((element) => element.matches('[aria-pressed=true], [aria-expanded=true]'));
    if (await isOn()) continue;
    await button.click();
    // The terminal gets its new number of rows only after the layout has changed, so the count is
    // polled.
    await expect.poll(lines).toBeGreaterThanOrEqual(10);
    // What was asked for is there, and its button too.
    expect([await isOn(), await button.isVisible()]).toEqual([true, true]);
  }
  await page.setViewportSize({ width: 1600, height: 900 });
});

test('a list of transfers that grows takes neither the terminal’s lines nor what is open with it', async () => {
  await page.evaluate(async () => {
    const saved = await window.settings.getTerminalTheme();
    if (!saved.ok) throw new Error(saved.error);
    const { settings } = saved.data;
    await window.settings.setTerminalTheme({ ...settings, font: { ...settings.font, size: 14 } });
    await window.settings.setExplorerPosition('bottom');
  });
  await beginAnew(page);
  await page.setViewportSize({ width: 1280, height: 720 });
  await openHost('工作机');
  const files = page.locator('.sftp-explorer .file-pane:visible');
  // Below the heads of the columns, which come before the folder is known.
  await files.getByRole('row').nth(1).waitFor();
  const list = page.getByRole('region', { name: label('transferTaskPanel.title') });
  await page
    .locator('.quick-command-bar:visible')
    .getByRole('button', { name: label('transferTaskPanel.title') })
    .click();
  for (let at = 1; at <= 8; at++) {
    const file = join(program.home, `sent ${at}`);
    writeFileSync(file, '');
    // Read anew for each file, since the growing list can move or shrink the file pane.
    const { x = 0, y = 0 } = (await files.boundingBox()) ?? {};
    await dropFromDesktop(page, [file], x + 300, y + 60);
    await list.getByText(`/sent ${at}`, { exact: true }).first().waitFor();
    const lines = await page.locator('.xterm-rows:visible').first().locator('> *').count();
    // Checked after every drop, with the file as the message, so a failure tells at which length
    // of the list the room ran out.
    expect([lines >= 10, await files.isVisible()], file).toEqual([true, true]);
  }
  await page.setViewportSize({ width: 1600, height: 900 });
});
