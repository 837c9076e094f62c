import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ModelService } from '../peers/model_service';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../peers/vsftpd';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { type Program, startProgram } from './program';

const model = new ModelService();
let server: SshServer;
let other: SshServer;
let program: Program;
let page: Page;

beforeAll(async () => {
  [program, server, other] = await Promise.all([startProgram(), startSshServer(), startSshServer()]);
  page = program.page;
  server.trustIn(program.dataDir);
  other.trustIn(program.dataDir);
});
afterAll(async () => {
  await program.stop();
  await Promise.all([server.stop(), other.stop()]);
  model.close();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const panel = () => page.getByRole('complementary', { name: label('aiAgentPanel.title') });
const task = () => page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') });
const scope = () => page.getByRole('button', { name: /^选择 AI 可访问的资源/ });
const widthOf = async () => Math.round((await panel().boundingBox())?.width ?? 0);

/** What the scripted model does then, and what waits for a yes. */
const commandTask = (command: string) =>
  `Do this:\nterminal_exec ${JSON.stringify({ command, missingCapability: 'none has it' })}`;

test('what is missing for a first task is said, with the way there', async () => {
  await button(label('aiAgentPanel.open')).press('Enter');
  await panel().getByText(label('aiAgentPanel.noProvider')).waitFor();
  await expect.poll(focused).toBe('前往配置');
  await scope().click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.server'), exact: true })
    .waitFor();
  await button(label('word.cancel')).click();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  const baseUrl = `http://127.0.0.1:${await model.listen()}`;
  await button(label('aiAgentPanel.configure')).press('Enter');
  const dialog = page.getByRole('dialog', { name: label('setting.aiAgent.actions.addProvider') });
  await dialog.getByLabel(label('setting.aiAgent.fields.baseUrl')).fill(baseUrl);
  await dialog.getByPlaceholder(label('setting.aiAgent.placeholders.apiKey')).fill('key');
  await page.keyboard.press('Enter');
  // The first task can be written where its lack was said.
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(focused).toBe(label('aiAgentPanel.taskLabel'));

  await page.evaluate(saveAgentWork, { baseUrl, host: accessByKey(server) });
  await page.reload();
  await button(label('aiAgentPanel.open')).click();
  // Whoever has opened it may write at once.
  await expect.poll(() => task().evaluate((field) => field === document.activeElement)).toBe(true);
  const [disks, network] = ['查找占用磁盘空间较大的文件和目录', '检查网络连接、监听端口和异常进程'];
  await button(disks).click();
  await button(network).click();
  expect(await task().inputValue()).toBe(network);
  await task().fill('On web:');
  await button(disks).click();
  expect(await task().inputValue()).toBe(`On web:\n${disks}`);
  await task().fill('');
});

const focused = () =>
  page.evaluate(() => {
    const place = document.activeElement;
    return place?.getAttribute('aria-label') ?? place?.textContent?.trim() ?? '';
  });

test('the panel stands beside the screen, or over it where there is no room', async () => {
  for (const [windowWidth, isBeside] of [
    [1100, true],
    [1099, false],
  ] as const) {
    await page.setViewportSize({ width: windowWidth, height: 700 });
    await until(async () => {
      const [screen, beside] = [await page.locator('main').boundingBox(), await panel().boundingBox()];
      expect((screen?.x ?? 0) + (screen?.width ?? 0) <= (beside?.x ?? 0)).toBe(isBeside);
    });
    expect(await panel().getByRole('separator', { name: '' }).count()).toBe(isBeside ? 2 : 1);
  }
  await page.mouse.click(100, 400);
  expect(await panel().count()).toBe(0);

  await page.setViewportSize({ width: 1600, height: 900 });
  await button(label('aiAgentPanel.open')).click();
  const before = await widthOf();
  const edge = { x: 1600 - before, y: 400 };
  await page.mouse.move(edge.x, edge.y);
  await page.mouse.down();
  await page.mouse.move(edge.x - 100, edge.y);
  // Let go beside the window.
  await page.mouse.move(edge.x - 100, -20);
  await page.mouse.up();
  await until(async () => expect(await widthOf()).toBe(before + 100));
  await page.reload();
  await button(label('aiAgentPanel.open')).click();
  expect(await widthOf()).toBe(before + 100);
});

test('what is written stays while the agent fills the window and goes back beside the screen', async () => {
  await button('FTP').click();
  await task().fill('not sent yet');
  await button(label('aiAgentPanel.expandToPage')).click();
  await page.getByRole('region', { name: label('aiAgentPanel.title') }).waitFor();
  expect(await task().inputValue()).toBe('not sent yet');
  await page.setViewportSize({ width: 599, height: 700 });
  await button(label('aiAgentPanel.taskHistory')).click();
  await expect.poll(() => task().count()).toBe(0);
  await page.setViewportSize({ width: 600, height: 700 });
  await task().waitFor();
  await page.setViewportSize({ width: 1600, height: 900 });
  await button(label('aiAgentPanel.collapseToPanel')).click();
  await panel().waitFor();
  expect([await task().inputValue(), page.url()]).toEqual(['not sent yet', expect.stringMatching(/ftp$/)]);
  await task().fill('');
});

test('the next task acts on the server on screen, until the person decides otherwise', async () => {
  await page.evaluate(
    (host) => window.terminal.add({ name: 'mail', osType: 0, ...host }, 'mail'),
    accessByKey(other),
  );
  await button(label('word.terminal')).click();
  const open = (name: string) => page.getByRole('treeitem', { name }).dblclick();
  const isShown = (text: string) => expect.poll(() => scope().textContent()).toContain(text);
  await open('web');
  await isShown('web');
  await open('mail');
  await isShown('mail');
  // What is written for one server isn't for the next one that is looked at, nor after a look at another conversation.
  await task().fill('delete old logs');
  await page.locator('#kv-header .tab-card', { hasText: 'web' }).click();
  await button('改为操作 web').waitFor();
  await button(label('aiAgentPanel.newConversation')).click();
  await isShown('mail');
  await task().fill('');
  await isShown('web');
  await open('mail');
  await isShown('mail');
  await button(label('aiAgentPanel.clearSelection')).click();
  await isShown('选择资源');
  await button('FTP').click();
  await button(label('word.terminal')).click();
  await isShown('选择资源');
  await open('web');
  await isShown('web');
  // A conversation that begins elsewhere has no machine left over from the last one.
  await button(label('header.command')).click();
  await isShown('web');
  await button(label('aiAgentPanel.newConversation')).click();
  await isShown('选择资源');
  await button(label('word.terminal')).click();
  await isShown('web');
});

test('whatever is open, what waits for the person is told of, and runs once after a yes', async () => {
  await task().fill(commandTask('echo ran >> asked'));
  await page.keyboard.press('Enter');
  const waiting = button(label('state.waiting'));
  await waiting.waitFor();
  const allow = button(label('aiAgentPanel.approval.allowOnce'));
  // Also while there is no model for another task.
  for (const isOn of [false, true]) {
    await panel()
      .getByRole('button', { name: label('word.settings'), exact: true })
      .click();
    const provider = page.getByRole('switch', { name: 'Scripted' });
    await provider.press('Space');
    await expect.poll(() => provider.isChecked()).toBe(isOn);
    await waiting.click();
    await allow.waitFor();
    // The keys come along, and a key too many answers nothing.
    await panel().locator('section[aria-busy] :focus:not(button)').waitFor();
  }
  await allow.dblclick();
  await until(() => expect(readFileSync(join(server.home, 'asked'), 'utf8')).toBe('ran\n'));
  await expect.poll(() => waiting.count()).toBe(0);
});

test('where the panel covers the screen, the keys stay in it and go on where the person does', async () => {
  await page.setViewportSize({ width: 800, height: 600 });
  // While the list still moves to the new task, its question comes.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  const { keyboard } = page;
  /** Fails when the keys come by whatever is covered. */
  const goTo = async (place: Locator, key = 'Tab') => {
    do {
      await keyboard.press(key);
      expect(await page.evaluate(() => document.activeElement?.closest('main, #kv-side'))).toBeNull();
    } while (!(await place.evaluate((element) => element === document.activeElement)));
  };
  const decide = async () => {
    const allow = button(label('aiAgentPanel.approval.allowOnce'));
    // Whoever has seen it goes there.
    await expect.poll(() => allow.isEnabled()).toBe(true);
    await goTo(allow, 'Shift+Tab');
    await keyboard.press('Enter');
  };
  await button(label('aiAgentPanel.send')).waitFor();
  await task().focus();
  await keyboard.insertText(commandTask('sleep 600'));
  await keyboard.press('Enter');
  await decide();
  // What comes of it can be scrolled.
  await expect.poll(focused).toContain('sleep 600');
  await panel().getByText('正在处理 · web').waitFor();
  await goTo(button(label('aiAgentPanel.stop')));
  await keyboard.press('Enter');
  await expect.poll(focused).toBe('Agent 任务');
  await panel().getByText('任务已停止，').waitFor();
  await page.emulateMedia({ reducedMotion: 'reduce' });

  await goTo(button(label('aiAgentPanel.taskHistory')), 'Shift+Tab');
  await keyboard.press('Enter');
  await goTo(page.getByRole('tree', { name: label('aiAgentPanel.taskHistory') }));
  await keyboard.press('Enter');
  await expect.poll(focused).toBe('Agent 任务');
});

test.runIf(canRunFtpServer)('files of an FTP server are changed as the cards say, one yes each', async () => {
  const ftp = await startFtpServer();
  try {
    await page.evaluate((access) => window.ftp.add({ name: 'site', ...access }), accessToFtp(ftp));
    const [path, newPath] = [ftp.write('index.html', 'old'), join(ftp.home, 'index.old')];
    const calls = [
      ['ftp_list', { path: ftp.home }],
      ['ftp_read', { path }],
      ['ftp_rename', { oldPath: path, newPath }],
      ['ftp_write_guarded', { path, content: 'new' }],
      ['ftp_delete', { path: newPath }],
    ];
    await button(label('aiAgentPanel.newConversation')).click();
    await scope().click();
    await page.getByRole('treeitem', { name: 'site' }).click();
    await button(label('word.ok')).click();
    const lines = calls.map(([name, args]) => `${name} ${JSON.stringify(args)}`);
    await task().fill(['Do this:', ...lines].join('\n'));
    await page.keyboard.press('Enter');
    const files = () =>
      Object.fromEntries(
        readdirSync(ftp.home).map((name) => [name, readFileSync(join(ftp.home, name), 'utf8')]),
      );
    for (const left of [
      { 'index.html': 'old' },
      { 'index.old': 'old' },
      { 'index.html': 'new', 'index.old': 'old' },
      { 'index.html': 'new' },
    ]) {
      await button(label('aiAgentPanel.approval.allowOnce')).click();
      await until(() => expect(files()).toEqual(left));
    }
    await button(label('aiAgentPanel.send')).waitFor();
    const answers = JSON.stringify(model.questions.at(-1)?.body);
    expect(answers).toContain('index.html');
    expect(answers).toContain('content');
  } finally {
    await ftp.stop();
  }
});

test('a conversation stays on its machine, whatever is on screen, and moves only by a click', async () => {
  const isShown = (text: string) => expect.poll(() => scope().textContent()).toContain(text);
  const open = (name: string) => page.getByRole('treeitem', { name }).dblclick();
  const move = button('改为操作 mail');
  await page.setViewportSize({ width: 1600, height: 900 });
  await button(label('word.terminal')).click();
  await open('web');
  await button(label('aiAgentPanel.newConversation')).click();
  await isShown('web');
  for (const done of ['ran\n', 'ran\nran\n']) {
    await task().fill(commandTask('echo ran >> followed'));
    await page.keyboard.press('Enter');
    await button(label('aiAgentPanel.approval.allowOnce')).click();
    await until(() => expect(readFileSync(join(server.home, 'followed'), 'utf8')).toBe(done));
    await button(label('aiAgentPanel.send')).waitFor();
    await open('mail');
    await move.waitFor();
  }
  await move.click();
  await isShown('mail');
  expect(await move.count()).toBe(0);

  // A new one is about what is on screen, and the old one about what it was.
  await open('web');
  await button(label('aiAgentPanel.newConversation')).click();
  await open('mail');
  await isShown('mail');
  await button(label('aiAgentPanel.taskHistory')).click();
  await page
    .getByRole('tree', { name: label('aiAgentPanel.taskHistory') })
    .getByRole('treeitem')
    .first()
    .click();
  await isShown('web');
  await page.reload();
  await button(label('aiAgentPanel.open')).click();
  await isShown('web');
});

test('whoever looks for another conversation while a task begins stays there', async () => {
  await button(label('aiAgentPanel.newConversation')).first().click();
  await page.evaluate(() => {
    const { start } = window.agent;
    const released = new Promise((release) => Object.assign(window, { beginTask: release }));
    window.agent.start = async (...asked) => released.then(() => start(...asked));
  });
  await task().fill('look around');
  await page.keyboard.press('Enter');
  await button(label('aiAgentPanel.taskHistory')).click();
  const list = page.getByRole('tree', { name: label('aiAgentPanel.taskHistory') });
  await list.waitFor();
  await page.evaluate(() => (window as unknown as { beginTask: () => void }).beginTask());
  await list.getByText('look around').waitFor();
  expect(await task().count()).toBe(0);
});

test('a task that is typed before the agent has started waits in its field, and never runs in the shell', async () => {
  await page.addInitScript(() => {
    const { list } = window.agent;
    const failure = { ok: false as const, error: 'out of order', code: 'OUT_OF_ORDER' };
    let isFirst = true;
    window.agent.list = async (...asked) => {
      await new Promise((go) => addEventListener('go', go, { once: true }));
      if (!isFirst) return list(...asked);
      isFirst = false;
      return failure;
    };
  });
  await page.reload();
  const goOn = () => page.evaluate(() => dispatchEvent(new Event('go')));
  await page.getByRole('treeitem', { name: 'web' }).dblclick();
  const shell = page.locator('.pane:visible').filter({ hasText: 'tester$' });
  await shell.waitFor();
  await button(label('aiAgentPanel.open')).click();
  await page.keyboard.type('touch one\n');
  await panel().getByText(label('aiAgentPanel.initializing')).waitFor();
  await goOn();
  const again = panel().getByRole('button', { name: label('word.reload') });
  await again.waitFor();
  await page.keyboard.type('touch twi');
  await again.click();
  await page.keyboard.press('Backspace');
  await page.keyboard.type('o');
  await panel().getByText(label('aiAgentPanel.initializing')).waitFor();
  await goOn();
  await page.locator('textarea:focus[data-task-text]').waitFor();
  await page.keyboard.type(' three');
  expect(await task().inputValue()).toBe('touch one\ntouch two three');
  expect(await shell.innerText()).not.toContain('touch');
});
