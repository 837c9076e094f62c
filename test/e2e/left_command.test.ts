import { afterAll, beforeAll, expect, test } from 'vitest';
import { ModelService } from '../peers/model_service';
import { commandsWith, longSleep } from '../peers/processes';
import { type SlowLine, startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { type Program, startProgram } from './program';

const model = new ModelService();
let server: SshServer;
let line: SlowLine;
let program: Program;

beforeAll(async () => {
  [program, server] = await Promise.all([startProgram(), startSshServer()]);
  line = await startSlowLine(server.port, 1_000_000);
  const reached = { ...server, port: line.port };
  const baseUrl = `http://127.0.0.1:${await model.listen()}`;
  await program.page.evaluate(saveAgentWork, { baseUrl, host: accessByKey(reached) });
  await program.page.reload();
});
afterAll(async () => {
  await program.stop();
  line.close();
  await server.stop();
  model.close();
});

test('of a command whose line was cut, the task says that it is still at work, and ends it', async () => {
  const { page } = program;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const sleep = longSleep();
  const asked = { command: `sleep 0.5; ${sleep}`, missingCapability: 'none has it' };
  await button(label('aiAgentPanel.open')).click();
  await page.getByRole('button', { name: /^选择 AI 可访问的资源/ }).click();
  await page.getByRole('dialog').getByRole('treeitem', { name: 'web' }).click();
  await button(label('word.ok')).click();
  const task = page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') });
  await task.fill(`Do this:\nterminal_exec ${JSON.stringify(asked)}`);
  await task.press('Enter');
  await button(label('aiAgentPanel.approval.allowOnce')).click();
  await button(label('trust.unknown.trust')).click();
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  line.cut();
  const notice = page.getByText('命令仍在 web 上运行');
  await notice.waitFor();
  expect(commandsWith(sleep)).toHaveLength(1);
  await button(label('aiAgentPanel.endCommand')).click();
  await notice.waitFor({ state: 'hidden' });
  expect(commandsWith(sleep)).toEqual([]);
});
