/*
 * Checks what a task says about a command that is still running on a server after its line was
 * cut, its program was stopped or its time ran out. A peer model service and a peer server stand
 * behind the program, and `haveRun` takes a task from choosing the server to a running process.
 * The tests then compare the notice on the page with the real processes that `commandsWith` finds.
 * They share one home and run in order: the first opens the panel and accepts the server's key,
 * and the others begin a new conversation.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ModelService } from '../peers/model_service';
import { commandsWith, longSleep } from '../peers/processes';
import { type SlowLine, startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

const model = new ModelService();
/**
 * Made here and handed to both starts, so that the program started in the second test finds the
 * data of the stopped one.
 */
const home = mkdtempSync(join(tmpdir(), 'kv-left-'));
let display: Display;
let server: SshServer;
let line: SlowLine;
let program: Program;

beforeAll(async () => {
  display = await openDisplay();
  [program, server] = await Promise.all([startProgram({ home, display }), startSshServer()]);
  line = await startSlowLine(server.port, 1_000_000);
  // The same server under the port of the line, so that the program's connection runs through
  // something that can be cut.
  const reached = { ...server, port: line.port };
  const baseUrl = `http://127.0.0.1:${await model.listen()}`;
  await program.page.evaluate(saveAgentWork, { baseUrl, host: accessByKey(reached) });
  await program.page.reload();
});
afterAll(async () => {
  await program.stop();
  display.close();
  removeFolder(home);
  line.close();
  await server.stop();
  model.close();
});

const button = (name: string) => program.page.getByRole('button', { name, exact: true });
const notice = () => program.page.getByText('命令仍在 web 上运行');

/** Settles once it is at work. */
async function haveRun(sleep: string, { isNew = false, timeoutMs = 30_000 } = {}): Promise<void> {
  const { page } = program;
  await page.getByRole('button', { name: /^选择 AI 可访问的资源/ }).click();
  await page.getByRole('dialog').getByRole('treeitem', { name: 'web' }).click();
  await button(label('word.ok')).click();
  const task = page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') });
  // By then the server has told by what the command is found again.
  const command = `sleep 2; ${sleep}`;
  const asked = { command, missingCapability: 'none has it', timeoutMs };
  // Filled in at one go, because the text has a line break in it and Enter is what sends the task.
  await task.fill(`Do this:\nterminal_exec ${JSON.stringify(asked)}`);
  await task.press('Enter');
  await button(label('aiAgentPanel.approval.allowOnce')).click();
  if (isNew) await button(label('trust.unknown.trust')).click();
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
}

test('of a command whose line was cut, the task says that it is still at work, and ends it', async () => {
  const sleep = longSleep();
  await button(label('aiAgentPanel.open')).click();
  await haveRun(sleep, { isNew: true });
  line.cut();
  await notice().waitFor();
  expect(commandsWith(sleep)).toHaveLength(1);
  await button(label('aiAgentPanel.endCommand')).click();
  await notice().waitFor({ state: 'hidden' });
  // The process itself must be gone, not just the notice.
  expect(commandsWith(sleep)).toEqual([]);
});

test('a command that outlives a killed program is found again by the next one, until it is over', async () => {
  const sleep = longSleep();
  await button(label('aiAgentPanel.newConversation')).click();
  await haveRun(sleep);
  await program.stop();
  program = await startProgram({ home, display });
  await button(label('aiAgentPanel.open')).click();
  await notice().waitFor();
  // Still exactly one: the new program has neither ended the command nor run it a second time.
  expect(commandsWith(sleep)).toHaveLength(1);
  // With `-x` and `-f` the whole command line has to match, so the shell around it, whose line
  // merely contains this text, is not hit.
  execFileSync('pkill', ['-xf', sleep]);
  await notice().waitFor({ state: 'hidden' });
});

test('a task that is done says what it has left at work', async () => {
  const sleep = longSleep();
  await button(label('aiAgentPanel.newConversation')).click();
  // The limit of 1000 ms runs out during the leading `sleep 2`. The command goes on regardless,
  // and about a second later `haveRun` sees the long sleep begin.
  await haveRun(sleep, { timeoutMs: 1000 });
  await notice().waitFor();
  expect(commandsWith(sleep)).toHaveLength(1);
  await button(label('aiAgentPanel.endCommand')).click();
  await notice().waitFor({ state: 'hidden' });
  expect(commandsWith(sleep)).toEqual([]);
});
