/*
 * Tests the agent panel as somebody uses it: writing tasks, choosing permissions, servers and
 * models, and looking after old conversations. One program, started on a home folder with a
 * prepared history, serves all the tests, and a scripted model answers its tasks. The tests run in
 * order and lean on each other: the first expects no run newer than the prepared ones, and a later
 * one needs the permission mode that an earlier one has put back. The restart test replaces
 * program and page, so the helpers look up the page each time they are called.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import dayjs from 'dayjs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { agentDatabase, withAgentTransaction } from '../../src/class/agent/records/database';
import { insertRow } from '../../src/class/database/rows';
import { AgentConversation, AgentRun } from '../../src/entity/agent_conversation';
import { AGENT_LIMITS } from '../../src/rules/agent_contract';
import { openHandles } from '../peers/handles';
import { improvise, ModelService } from '../peers/model_service';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { openDisplay, type Program, startProgram } from './program';

/** More than the list reads at once. */
const CONVERSATIONS = 150;

const model = new ModelService();
let modelUrl: string;
let server: SshServer;
let program: Program;
let page: Page;

beforeAll(async () => {
  const home = mkdtempSync(join(tmpdir(), 'kv-composer-'));
  // Opened here and not left to startProgram, because the restart test starts the program again on
  // the same display.
  const display = await openDisplay();
  // Must come before the start, so that the program finds a finished database when it opens its
  // own.
  makeHistory(join(home, 'data/db'));
  [program, server] = await Promise.all([startProgram({ home, display }), startSshServer()]);
  page = program.page;
  server.trustIn(program.dataDir);
  modelUrl = `http://127.0.0.1:${await model.listen()}`;
  await page.evaluate(saveAgentWork, { baseUrl: modelUrl, host: accessByKey(server) });
  // The page reads its providers when it begins, and after changes of its own.
  await page.reload();
  await openPanel();
});
afterAll(async () => {
  // Taken from the current program, which may be the third one by now. The folder goes last, when
  // nothing writes into it any more.
  const { home, display } = program;
  await program.stop();
  await server.stop();
  model.close();
  display.close();
  removeFolder(home);
});

function makeHistory(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const handles = openHandles();
  withAgentTransaction((tx) => {
    for (let index = 0; index < CONVERSATIONS; index++) {
      const id = String(index + 1);
      // One minute apart, so the order is certain: 'task 001' is the oldest and 'task 150' the
      // newest.
      const lastMessageAt = dayjs('2026-01-01').add(index, 'minute').format('YYYY-MM-DD HH:mm:ss');
      insertRow(tx, AgentConversation, {
        id,
        title: `task ${id.padStart(3, '0')}`,
        lastRunId: id,
        lastMessageAt,
      });
      // The task is the bare number, while the title has leading zeros: the newest run has the
      // task '150' and its conversation the title 'task 150'.
      insertRow(tx, AgentRun, { id, conversationId: id, task: id, status: 'completed', state: 'completed' });
    }
  });
  // Writes a complete copy into one file, with nothing left over in a log of changes. SQLite
  // refuses this inside a transaction, so it follows the one above.
  agentDatabase().$client.exec(`VACUUM INTO '${join(folder, 'agent.db')}'`);
  handles.close();
}

beforeEach(async () => {
  // What a failed test has left in the script or open on the page would otherwise reach the next
  // one.
  model.script.length = 0;
  await page.keyboard.press('Escape');
});

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const openPanel = () => page.getByRole('button', { name: label('aiAgentPanel.open') }).click();
const permission = () => button(/^选择新任务的 Agent 权限/);
const scope = () => button(/^选择 AI 可访问的资源/);
const text = () => page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') });
const option = (name: string) => page.getByRole('option', { name });
/**
 * Matches the list under either tab, so row() finds a conversation among the archived ones, too.
 */
const list = () => page.getByRole('tree', { name: /^(会话历史|已归档)$/ });
const row = (name: string) => list().getByRole('treeitem', { name });
/**
 * Leaves a list alone that is already open, whatever the test before has left behind.
 */
const openHistory = async () => {
  if (!(await list().isVisible())) await button(label('aiAgentPanel.taskHistory')).click();
};
const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim() ?? '');
/**
 * A failed call and an empty list both give undefined, which no expected run matches.
 */
const latestRun = () =>
  page.evaluate(async () => {
    const runs = await window.agent.list(1);
    return runs.ok ? runs.data.items[0] : undefined;
  });
/**
 * Gives false if the settings can't be read, so a failure is never taken for a mode.
 */
const permissionMode = () =>
  page.evaluate(async () => {
    const settings = await window.settings.get();
    return settings.ok && settings.data.agent.permissionMode;
  });

test('a task is written with an input method and sent by Enter; what is written meanwhile stays', async () => {
  await button(label('aiAgentPanel.newConversation')).click();
  await text().click();
  // Playwright's keyboard has no input method, so the composition is sent through the browser's
  // own protocol.
  const devtools = await page.context().newCDPSession(page);
  // The caret stands after the six characters of 'ni hao', as it does while somebody is typing.
  const compose = { text: 'ni hao', selectionStart: 6, selectionEnd: 6 };
  await devtools.send('Input.imeSetComposition', compose);
  // This Enter belongs to the input method and must not send the task.
  await page.keyboard.press('Enter');
  // The unfinished letters are taken away before the chosen characters go in; otherwise both would
  // stay in the field.
  await devtools.send('Input.imeSetComposition', { ...compose, text: '' });
  await devtools.send('Input.insertText', { text: '你好' });
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('again ');
  // The newest run is still the last of the prepared ones, so neither Enter so far has sent
  // anything. This holds only as long as no earlier test starts a task.
  expect(await latestRun()).toMatchObject({ task: `${CONVERSATIONS}` });
  await page.keyboard.press('Enter');
  // Typed without waiting for the task to be taken, which is when clearing the field could swallow
  // it.
  await page.keyboard.type('and more');
  // The space typed after 'again' is gone, but the line break inside the task is kept.
  await until(async () => expect(await latestRun()).toMatchObject({ task: '你好\nagain' }));
  await button(label('aiAgentPanel.send')).waitFor();
  expect(await text().inputValue()).toContain('and more');
});

test('a pasted log keeps its end, where the error is, and Ctrl+Z takes it out again', async () => {
  await button(label('aiAgentPanel.newConversation')).click();
  await text().fill('What is wrong? ');
  // With the last line this makes 38,899 characters, so the paste has to be cut to fit the limit.
  const lines = Array.from({ length: 500 }, (_, at) => `${at}: ${'something has happened, '.repeat(3)}`);
  await page.evaluate((log) => navigator.clipboard.writeText(log), [...lines, 'disk full'].join('\n'));
  await page.keyboard.press('Control+v');
  await until(async () => {
    const written = await text().inputValue();
    expect(written).toMatch(/^What is wrong\? 0: something/);
    expect(written).toContain(`\n${label('aiAgentPanel.pasteGap')}\n`);
    expect(written).toMatch(/\n499: .*\ndisk full$/);
    // The limit covers the whole field: the question typed before, the start of the log, the note
    // about the gap and the end.
    expect(written).toHaveLength(AGENT_LIMITS.taskChars);
  });
  // A single step back must remove the whole paste, however it was put together, and leave the
  // typed question.
  await page.keyboard.press('Control+z');
  expect(await text().inputValue()).toBe('What is wrong? ');
  await text().fill('');
});

test('full access is asked for, and whoever says no goes on where they were', async () => {
  await permission().click();
  await option(label('aiAgentPanel.permission.fullAccess')).click();
  await page.getByRole('dialog', { name: label('aiAgentPanel.permission.fullAccessTitle') }).waitFor();
  await page.keyboard.press('Escape');
  // After the no, the focus is back on the choice of full access. The Enter below relies on that
  // to open the dialog a second time.
  await expect.poll(focused).toContain('完全访问');
  expect(await permissionMode()).toBe('confirm');
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press('Enter');
  await button(label('aiAgentPanel.permission.confirmFullAccess')).click();
  await expect.poll(permissionMode).toBe('full_access');
  // Back to asking first: a later test needs a command to wait for approval, which full access
  // would let through.
  await permission().click();
  await option(label('aiAgentPanel.permission.askFirst')).click();
  await expect.poll(permissionMode).toBe('confirm');
});

test('a search hides no server that was chosen, and the next task is given all of them', async () => {
  // The same server under another user, so that there are two connections to choose between
  // without a second server.
  await page.evaluate((host) => window.terminal.add({ name: 'mail', osType: 0, ...host }, 'mail'), {
    ...accessByKey(server),
    user: 'postmaster',
  });
  await button(label('aiAgentPanel.newConversation')).click();
  await scope().click();
  const tree = page.getByRole('tree', { name: label('aiAgentPanel.scope.selectionTitle') });
  await tree.getByRole('treeitem', { name: 'web' }).click();
  // Capitals on purpose, as the search has to find 'mail' in spite of them.
  await page.getByPlaceholder(label('aiAgentPanel.scope.search')).fill('MAIL');
  // The row of web must really be gone; only then does the button below show that a hidden choice
  // still counts.
  await expect.poll(() => tree.getByRole('treeitem', { name: 'web' }).count()).toBe(0);
  await tree.getByRole('treeitem', { name: 'mail' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await button(label('word.ok')).click();
  await button('选择 AI 可访问的资源: web, mail').waitFor();
  await text().fill('look');
  await page.keyboard.press('Enter');
  const ids = ['web', 'mail'].map((connectionId) => ({ kind: 'terminal', connectionId }));
  await until(async () => expect(await latestRun()).toMatchObject({ task: 'look', requestedRefs: ids }));
});

test('a task goes to the provider and the model that were chosen, after a new start of the page, too', async () => {
  await page.evaluate(async (baseUrl) => {
    const relay = { vendor: 'openai', source: 'relay', relayTemplateId: 'manual-relay' } as const;
    // Both providers lead to the same scripted model, so the key in the header tells which of them
    // was used.
    const added = await window.aiProvider.add({ ...relay, name: 'Office', apiKey: 'office key', baseUrl });
    if (!added.ok) throw new Error(added.error);
    await window.aiProvider.modelSelect(added.data.id, [{ model: 'small' }, { model: 'large' }]);
  }, modelUrl);
  await page.reload();
  await openPanel();
  const picker = button(/^选择本次任务使用的服务商与模型/);
  // Sends a task in a new conversation and gives the model name and the authorization of the last
  // question. It waits for the send button to return, because one task may ask the model more than
  // once.
  const asks = async (task: string) => {
    await button(label('aiAgentPanel.newConversation')).click();
    await text().fill(task);
    await page.keyboard.press('Enter');
    await until(() => expect(model.questions.at(-1)?.text).toContain(task));
    await button(label('aiAgentPanel.send')).waitFor();
    const { model: name, headers } = model.questions.at(-1) ?? {};
    return [name, headers?.authorization];
  };

  await picker.click();
  // The list opens with the focus on the provider in use. The arrow keys only lead to Office from
  // there, so the focus has to arrive first.
  await option('Scripted').and(page.locator(':focus')).waitFor();
  await page.keyboard.press('ArrowDown');
  await option('large').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  // Right goes from Office into its models and Down from small to large.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect.poll(() => picker.textContent()).toMatch(/^Office ·\slarge$/);
  expect(await asks('ask the large one')).toEqual(['large', 'Bearer office key']);
  await page.reload();
  await openPanel();
  expect(await asks('ask it again')).toEqual(['large', 'Bearer office key']);

  await picker.click();
  await option('Scripted').click();
  await option('claude-opus-4-5').click();
  await expect.poll(() => picker.textContent()).toMatch(/^Scripted ·\s/);
  // The scripted provider sends no authorization, so undefined shows that the office key hasn't
  // come along.
  expect(await asks('ask the first one')).toEqual(['claude-opus-4-5', undefined]);
});

test('what a task has found out is told to the model with the next one on that server, and nowhere else', async () => {
  const found = 'The shop listens on port 8431.';
  // The same machine under another user counts as a different server here, so nothing found out on
  // web may reach it.
  await page.evaluate((host) => window.terminal.add({ name: 'backup', osType: 0, ...host }, 'backup'), {
    ...accessByKey(server),
    user: 'keeper',
  });
  const run = async (name: string, task: string) => {
    await button(label('aiAgentPanel.newConversation')).click();
    await scope().click();
    await page.getByRole('treeitem', { name }).click();
    await button(label('word.ok')).click();
    // Only what is asked from here on belongs to this run; earlier questions contain the finding
    // anyway.
    const before = model.questions.length;
    await text().fill(task);
    await page.keyboard.press('Enter');
    await until(async () => expect(await latestRun()).toMatchObject({ task, status: 'completed' }));
    return JSON.stringify(model.questions.slice(before).map(({ body }) => body));
  };
  // A plan comes first.
  model.script.push(improvise, { text: found });
  await run('web tester', 'where does the shop listen');
  const memories = () => page.evaluate(() => window.agent.memories());
  // The finding may be stored a little after the run has ended. Without this wait, the next check
  // could pass merely because nothing was known yet.
  await until(async () => expect(JSON.stringify(await memories())).toContain(found));
  expect(await run('backup keeper', 'does the shop answer')).not.toContain(found);
  expect(await run('web tester', 'is the shop reachable')).toContain(found);
});

test('half a task is there at the next start, and one that was sent is not', async () => {
  const { home, display } = program;
  const startAgain = async () => {
    // Quits by the keyboard, as a person would, so that the program has the chance to save the
    // draft. The exit code 0 shows that it ended by itself and didn't crash.
    await display.run('xdotool', 'key', 'ctrl+q');
    expect(await program.ended).toBe(0);
    program = await startProgram({ home, display });
    page = program.page;
    await openPanel();
    await until(() => text().isEnabled());
  };
  await button(label('aiAgentPanel.newConversation')).click();
  await text().fill('');
  await text().pressSequentially('the password is hunter2');
  await startAgain();
  await until(async () => expect(await text().inputValue()).toBe('the password is hunter2'));
  // A draft may hold a secret, so its words must not stand readable in any file of the databases,
  // logs of changes included.
  for (const name of readdirSync(join(program.dataDir, 'db')))
    expect(readFileSync(join(program.dataDir, 'db', name)).includes('hunter2'), name).toBe(false);
  await text().press('Enter');
  await until(async () => expect(await latestRun()).toMatchObject({ status: 'completed' }));
  // What is still written for older conversations leads back to none of them.
  await startAgain();
  await page.getByText('the password is hunter2').first().waitFor();
  expect(await text().inputValue()).toBe('');
});

test('the list reads on to its first conversation; of several, the one that is still at work stays', async () => {
  await button(label('aiAgentPanel.newConversation')).click();
  await scope().click();
  await page.getByRole('treeitem', { name: 'web tester' }).click();
  await button(label('word.ok')).click();
  await text().fill('Do this:\nterminal_exec {"command":"true","missingCapability":"none"}');
  await page.keyboard.press('Enter');
  // Nobody allows the command, so this run stays unfinished through the rest of the test.
  await until(async () => expect(await latestRun()).toMatchObject({ status: 'waiting_approval' }));
  await openHistory();
  await list().focus();
  // Each End may make the list read another part, so it is pressed again until the oldest row
  // turns up. The short timeout lets the next attempt begin soon.
  await until(async () => {
    await page.keyboard.press('End');
    await row('task 001').waitFor({ timeout: 500 });
  });
  await button(label('aiAgentPanel.selectMode')).click();
  await row('task 001').click();
  await row('task 002').click();
  await page.keyboard.press('Home');
  await row('Do this').click();
  expect(await findBarriers(page)).toEqual([]);
  await button(label('word.deletePermanently')).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.deletePermanently') })
    .click();
  // Three were chosen: 001 and 002 are deleted, and the one waiting for approval is skipped.
  await page.getByText('成功 2 个，失败 0 个，跳过 1 个 跳过的会话仍有未结束任务。').waitFor();
  const left = await page.evaluate(async () => {
    // Above the 150 prepared ones and the few from these tests, so that none is missing from the
    // answer.
    const conversations = await window.agent.conversations(200);
    return conversations.ok ? conversations.data.items.map(({ title }) => title) : [];
  });
  expect(left).toContainEqual(expect.stringContaining('Do this'));
  expect(left).not.toContain('task 001');
});

test('a conversation is named, put away and taken back', async () => {
  await openHistory();
  const act = async (name: string, action: string) => {
    await row(name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
  };
  // Still there, as the test before deletes only 001 and 002.
  await act('task 150', '重命名会话');
  await page
    .getByRole('textbox', { name: label('aiAgentPanel.conversationTitleLabel') })
    .fill('certificates');
  await page.keyboard.press('Enter');
  await act('certificates', '归档会话');
  await page.getByText(label('aiAgentPanel.archiveConversationSuccess')).waitFor();
  // An archived conversation leaves the first list, so it can only be taken back under the other
  // tab.
  await page.getByRole('tab', { name: label('aiAgentPanel.archivedConversations') }).click();
  await act('certificates', '取消归档');
  await page.getByText(label('aiAgentPanel.restoreConversationSuccess')).waitFor();
  await page.getByRole('tab', { name: label('aiAgentPanel.taskHistory') }).click();
  await row('certificates').waitFor();
});
