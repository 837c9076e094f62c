/*
 * Runs the program itself on a display and plays a person giving tasks to its agent, while a model
 * service on this machine answers from a script. A test fills that script through `send`, presses
 * the approval buttons on the page, then checks the disk, the running processes and what the model
 * was told. Home folder, page, script and conversations are shared, so the order of the tests
 * counts: `notes` passes from plums to cherries and back between them, and one test looks for the
 * finished task of another.
 */
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { improvise, type ModelQuestion, ModelService, type ModelToolCall } from '../peers/model_service';
import { commandsWith, longSleep } from '../peers/processes';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

/**
 * Goes into the environment of the program as SERVICE_TOKEN. The cook test lets a command echo
 * that variable and expects an empty line, so a command must not inherit it.
 */
const SECRET = 'hunter2-QfWx';

const model = new ModelService();
let display: Display;
let home: string;
let program: Program;

// The model has to listen before its port can be saved as the base URL, and the reload comes after
// `saveAgentWork`, so that the page starts with what was saved.
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'kv-machine-'));
  display = await openDisplay();
  program = await startProgram({ home, display, env: { SERVICE_TOKEN: SECRET } });
  const baseUrl = `http://127.0.0.1:${await model.listen()}`;
  await program.page.evaluate(saveAgentWork, { baseUrl });
  await program.page.reload();
  await button(label('aiAgentPanel.open')).click();
});
// The program stops first, because it was started in the home folder that is removed at the end.
afterAll(async () => {
  await program.stop();
  display.close();
  model.close();
  removeFolder(home);
});

/**
 * These are functions, so that each call reads `program` anew: the test that ends the program puts
 * another one in its place. Playwright ignores `exact` when the name is a RegExp.
 */
const button = (name: string | RegExp) => program.page.getByRole('button', { name, exact: true });
const task = () => program.page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') });
/**
 * The text may stand in several places, in the card of an approval and in a step, say, and
 * `waitFor` fails on more than one match; hence `first`.
 */
const shows = (text: string) => program.page.getByText(text).first().waitFor();
const allow = () => button(label('aiAgentPanel.approval.allowOnce')).click();
const at = (name: string) => join(home, name);

/** Gives the agent the task, and its model the calls of each of its answers. */
async function send(
  text: string,
  ...answers: (ModelToolCall[] | ((question: ModelQuestion) => ModelToolCall[]))[]
): Promise<void> {
  // Each answer becomes a function of the question, so that calls can use what an earlier result
  // said, such as the id of a change.
  const scripted = answers.map((calls) => (question: ModelQuestion) => ({
    toolCalls: typeof calls === 'function' ? calls(question) : calls,
  }));
  // The array is emptied in place, which drops what an earlier test left over. Three answers make
  // a script of five: `improvise`, the three, and the closing text that callers wait for, such as
  // "cook: done".
  model.script.length = 0;
  model.script.push(improvise, ...scripted, { text: `${text}: done` });
  // `send` comes back once Enter is pressed, not when the task is done. Callers can therefore
  // approve, or still change the script, while the run waits.
  await task().fill(text);
  await program.page.keyboard.press('Enter');
}
/**
 * The command runs in the home folder, so its relative names are the files that `at` finds.
 */
const command = (text: string) => ({
  name: 'local_command_exec',
  arguments: { command: text, cwd: home, missingCapability: 'none has it' },
});

/** Stays chosen until the program ends. */
async function chooseBash(): Promise<void> {
  // The name is matched by its beginning, and the text of the button tells what is chosen. When
  // bash is in it there is nothing to do, so each test can call this, whichever ran before.
  const scope = button(/^选择 AI 可访问的资源/);
  await scope.waitFor();
  if ((await scope.textContent())?.includes('bash')) return;
  await scope.click();
  await button(label('aiAgentPanel.localEnvironment.load')).click();
  const bash = program.page.getByRole('treeitem', { name: 'bash' });
  await bash.waitFor();
  // The conversation may be about it already, from before a start.
  if ((await bash.getAttribute('aria-checked')) !== 'true') await bash.click();
  await button(label('word.ok')).click();
}

test('work in Linux within Windows is offered no folder of Windows to begin in', async () => {
  const { page } = program;
  // As on Windows, which has distributions.
  await page.evaluate(() => {
    // The page's own `listEnvironments` is wrapped, and a second environment is added to its
    // answer: a copy of the first with another id and a distribution. A failed or empty answer
    // passes unchanged. The reload at the end of the test removes the wrapper.
    const { localAgent } = window;
    const { listEnvironments } = localAgent;
    localAgent.listEnvironments = async () => {
      const answer = await listEnvironments();
      const [shell] = answer.ok ? answer.data.environments : [];
      if (!answer.ok || !shell) return answer;
      const ref = { ...shell.ref, environmentId: crypto.randomUUID() };
      const wsl = { ...shell, ref, label: 'WSL · Ubuntu', distribution: 'Ubuntu' };
      return { ...answer, data: { ...answer.data, environments: [shell, wsl] } };
    };
  });
  await button(/^选择 AI 可访问的资源/).click();
  await button(label('aiAgentPanel.localEnvironment.load')).click();
  for (const name of ['bash', 'WSL · Ubuntu']) await page.getByRole('treeitem', { name }).click();
  const offered = [];
  // `all` does not wait; it takes the buttons that are there now, one for each of the two chosen
  // environments.
  for (const menu of await page.getByRole('button', { name: label('word.homeFolder') }).all()) {
    await menu.click();
    // Until the menu has the keys, Escape closes the dialog.
    await page.locator('[role=menu]:focus, [role=menu] :focus').waitFor();
    const folders = await page.getByRole('menuitem').allTextContents();
    // What follows the full-width colon, which differs between machines, is cut off: "主目录：/x"
    // becomes "主目录".
    offered.push(folders.map((text) => text.replace(/：.*/, '')));
    await page.keyboard.press('Escape');
  }
  expect(offered).toEqual([['主目录', '终端所在目录', '选择文件夹…'], ['主目录']]);
  // Nothing of this choice is kept, so the tests that follow start with no environment of that
  // name.
  await button(label('word.cancel')).click();
  await page.reload();
  await button(label('aiAgentPanel.open')).click();
});

test('it reads, asks, writes a file and runs a command, and none of their words are kept', async () => {
  writeFileSync(at('notes'), 'plums');
  const path = at('notes');
  const expectedSha256 = createHash('sha256').update('plums').digest('hex');
  await chooseBash();
  // The path of the first read is relative, and neither read waits for a yes. The write and the
  // command do, which makes the two calls of `allow` below.
  await send(
    'cook',
    [{ name: 'native_file_read', arguments: { path: 'notes' } }],
    // What opens the account, and all that is synced.
    [{ name: 'native_file_read', arguments: { path: join(program.dataDir, 'config.json') } }],
    [{ name: 'local_file_write_atomic', arguments: { path, expectedSha256, content: 'cherries' } }],
    [command('tr a-z A-Z < notes | tee shouted; echo "$SERVICE_TOKEN$NODE_OPTIONS" > leaked')],
  );
  await shows('cherries');
  // The card already shows the new text while the file still has the old one: nothing is written
  // before the yes. The card of the command then comes after the write, so cherries are there by
  // that time.
  expect(readFileSync(path, 'utf8')).toBe('plums');
  await allow();
  await shows('tr a-z A-Z');
  expect(readFileSync(path, 'utf8')).toBe('cherries');
  await allow();
  await shows('cook: done');
  // `tr` adds no newline, as `notes` has none. The lone newline is from `echo` with both variables
  // empty.
  expect([readFileSync(at('shouted'), 'utf8'), readFileSync(at('leaked'), 'utf8')]).toEqual([
    'CHERRIES',
    '\n',
  ]);
  // The output of the command reaches the model. Of the program's own configuration it gets the
  // refusal, and no word of the content, for which "permissionMode" is the sign.
  const wasTold = (text: string) => model.questions.some((question) => question.text.includes(text));
  expect([wasTold('CHERRIES'), wasTold('此路径属于本程序自身'), wasTold('permissionMode')]).toEqual([
    true,
    true,
    false,
  ]);

  // The prefix takes in any files that lie beside the database under the same name, since a text
  // could remain in those too. The bytes are searched as they are on disk.
  const folder = join(program.dataDir, 'db');
  for (const name of readdirSync(folder).filter((file) => file.startsWith('agent.db')))
    for (const word of ['plums', 'cherries', 'CHERRIES', 'tr a-z'])
      expect(readFileSync(join(folder, name)).includes(word), `${word} in ${name}`).toBe(false);
});

test('a yes is for the very file that was asked about, and a change can be taken back', async () => {
  mkdirSync(at('kitchen'));
  const [path, expectedSha256] = [at('kitchen/menu'), createHash('sha256').update('pears').digest('hex')];
  const write = { name: 'local_file_write_atomic', arguments: { path, expectedSha256, content: 'figs' } };
  writeFileSync(path, 'pears');
  await chooseBash();
  await send('menu', [write]);
  // The file may be replaced only after the question is on the page, or the agent would have asked
  // about the new file from the start.
  await button(label('aiAgentPanel.approval.allowOnce')).waitFor();
  // As an editor saves: a new file with the same text.
  writeFileSync(at('saved'), 'pears');
  // The hash still matches after this, so a check of the content alone would let the write
  // through. The expected conflict shows that the file itself is compared as well.
  renameSync(at('saved'), path);
  await allow();
  await shows('menu: done');
  // Nobody has said no, so it may look again.
  expect(model.questions.at(-1)?.text).toContain('LOCAL_AGENT_FILE_CONFLICT');
  expect(readFileSync(path, 'utf8')).toBe('pears');
  // No temporary file of the refused write is left in the folder, which is why the test has one of
  // its own.
  expect(readdirSync(at('kitchen'))).toEqual(['menu']);

  // The id is known only from the result of the write, so it is taken from the question that
  // brings that result.
  const rollBack = ({ text }: ModelQuestion) => {
    const [, changeId = ''] = /"changeId":\s*"([0-9a-f]{48})"/.exec(text) ?? [];
    return [{ name: 'local_file_rollback', arguments: { changeId } }];
  };
  const remove = { name: 'local_file_delete', arguments: { path, expectedSha256, mode: 'trash' } };
  await send('order', [write], rollBack, [remove]);
  // The write makes figs and the rollback pears again, each after its own yes. Waiting for the
  // file in between keeps the steps apart. As the rollback restores the text, the hash of pears
  // fits the deletion too.
  for (const text of ['figs', 'pears']) {
    await allow();
    await until(() => expect(readFileSync(path, 'utf8')).toBe(text));
  }
  await allow();
  await shows('order: done');
  expect(existsSync(path)).toBe(false);
  const [trashed = ''] = readdirSync(at('.local/share/Trash/files'));
  expect(readFileSync(at(`.local/share/Trash/files/${trashed}`), 'utf8')).toBe('pears');
});

test('with the permission go the command that runs and the write behind it, and the run says why', async () => {
  const expectedSha256 = createHash('sha256').update('cherries').digest('hex');
  const write = { path: at('notes'), expectedSha256, content: 'never' };
  const sleep = longSleep();
  await chooseBash();
  // Both calls are in one answer, so the write queues behind the command. `setsid` puts one sleep
  // into a session of its own, where ending the process group of the shell would miss it; the
  // other stays in the foreground.
  await send('wait', [
    command(`(setsid ${sleep} &) ; ${sleep}`),
    { name: 'local_file_write_atomic', arguments: write },
  ]);
  await allow();
  await until(() => expect(commandsWith(sleep).length).toBeGreaterThan(1));
  await button(/^选择新任务的 Agent 权限/).click();
  await button(label('rightClick.undo')).click();
  await shows('本机执行授权已撤销');
  // Checked without `until`: by the time the page says that the permission is gone, both sleeps
  // have to be gone as well.
  expect(commandsWith(sleep)).toEqual([]);
  expect(readFileSync(at('notes'), 'utf8')).toBe('cherries');
  // The next task begins under a permission of its own.
  await send('again', [command('touch again')]);
  await allow();
  await shows('again: done');
  expect(existsSync(at('again'))).toBe(true);
});

test('the person has a file back as it was, without the agent, but never in place of what came since', async () => {
  const takeBack = button(label('aiAgentPanel.steps.takeBack'));
  // This is the task of the cook test, whose four calls were two reads, one write and one command.
  const cooked = program.page.getByRole('article').filter({ hasText: 'cook: done' });
  await cooked.getByRole('button', { name: /4 步，1 处更改，1 条命令/ }).click();
  // The agent left cherries, so "mine" is a later change and is kept. With cherries put back, the
  // same button restores plums, which the last test counts on.
  writeFileSync(at('notes'), 'mine');
  await takeBack.click();
  await shows('文件在此之后又被改动，已保持现状');
  expect(readFileSync(at('notes'), 'utf8')).toBe('mine');
  writeFileSync(at('notes'), 'cherries');
  await takeBack.click();
  await shows('已恢复原内容');
  expect(readFileSync(at('notes'), 'utf8')).toBe('plums');
  model.script.length = 0;
});

test('in "auto" a command is shown with what was written unasked, however the model calls the files', async () => {
  // The mode outlasts the test, so it is set back at the end; the tests after it expect to be
  // asked about each write.
  const set = (mode: 'auto' | 'confirm') =>
    program.page.evaluate((chosen) => window.settings.setAgentPermissionMode(chosen), mode);
  await set('auto');
  await chooseBash();
  const create = (path: string, content: string) => ({
    name: 'native_file_create',
    arguments: { path, content },
  });
  mkdirSync(at('plan'));
  // The paths are written in different ways, and `~/plan.md` begins like the folder but lies
  // beside it. Four calls need two presses here: one for the folder and one more before the task
  // is done.
  await send('plan', [
    create('~/plan/tasks.py', 'print("first")'),
    create('plan/helper.py', 'print("second")'),
    create('~/plan.md', 'third'),
    command('python3 plan/tasks.py'),
  ]);
  // One yes is to all that is written there, and it is chosen already.
  await shows('print("first")');
  await button(label('aiAgentPanel.approval.areaChanges', { areas: '~/plan' })).click();
  await shows('print("second")');
  await shows('third');
  await allow();
  await shows('plan: done');
  await set('confirm');
});

test('a build is waited for though the model answers too soon, and nothing of it outlives its task', async () => {
  const sleep = longSleep();
  await chooseBash();
  // The limit is one second and the first command sleeps for two, so its call returns with the
  // number of a running command, which `wait` then reads from the question.
  const lasting = (text: string) => {
    const { name, arguments: asked } = command(text);
    return { name, arguments: { ...asked, timeoutMs: 1000 } };
  };
  const wait = ({ text }: ModelQuestion) => {
    const [, running] = /"running":\s*(\d+)/.exec(text) ?? [];
    return [{ name: 'local_command_wait', arguments: { running: Number(running) } }];
  };
  await send('build', [lasting('sleep 2; echo it is built')], wait, [lasting(sleep)]);
  // The script is `improvise`, first command, wait, second command, closing text. Index 2 puts
  // this early answer between the command and the wait. That is still in time, as the first
  // command has not been allowed yet.
  model.script.splice(2, 0, { text: 'It is being built.' });
  // The model leaves the other command at work, and has been told that its answer ends it.
  model.script.push({ text: 'built: done' });
  await allow();
  await until(() => expect(model.questions.at(-1)?.text).toContain('it is built'));
  await allow();
  await shows('built: done');
  await until(() => expect(commandsWith(sleep)).toEqual([]));
});

test.each(['ended', 'killed'])('nothing is left of a command when the program is %s', async (end) => {
  const sleep = longSleep();
  await chooseBash();
  await send(end, [command(`(setsid ${sleep} &) ; ${sleep}`)]);
  await allow();
  await until(() => expect(commandsWith(sleep).length).toBeGreaterThan(1));
  if (end === 'ended') {
    // The call is not awaited here, since the dialog that it opens must be confirmed first. Its
    // page goes away meanwhile, which can reject the promise; hence the `catch`.
    const exiting = program.page.evaluate(() => window.app.exit()).catch(() => {});
    await button(label('extra.ending.confirm')).click();
    await exiting;
    await program.ended;
  }
  await program.stop();
  await until(() => expect(commandsWith(sleep)).toEqual([]));
  // The same home folder brings the conversation back, and the helpers and `afterAll` use the new
  // program from here on.
  program = await startProgram({ home, display });
  await button(label('aiAgentPanel.open')).click();
  await program.page.getByText('已中断').last().waitFor();
  // Replaces the whole script in place, as nothing is sent with `send` here: going on with the old
  // task asks the model again.
  model.script.splice(0, Infinity, improvise, { text: 'once more: done' });
  await button(label('word.goOn')).click();
  await shows('once more: done');
});

test('before a conversation is deleted, the files are named that nobody can put back then', async () => {
  const { page } = program;
  // Plums are in the file because the person took the change of the cook test back.
  const expectedSha256 = createHash('sha256').update('plums').digest('hex');
  await chooseBash();
  const write = { path: at('notes'), expectedSha256, content: 'bread' };
  await send('bake', [{ name: 'local_file_write_atomic', arguments: write }]);
  await allow();
  await shows('bake: done');
  // The old text is kept where no web server could deliver it.
  expect(readdirSync(home).filter((name) => name.startsWith('.kv-agent-'))).toEqual([]);
  await button(label('aiAgentPanel.taskHistory')).click();
  await page.getByRole('treeitem').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.deletePermanently') }).click();
  const question = page.getByRole('dialog').filter({ hasText: label('aiAgentPanel.deleteCopies') });
  // The path has to stand on a line by itself.
  expect(await question.innerText()).toContain(`\n${at('notes')}\n`);
  await question.getByRole('button', { name: label('word.deletePermanently') }).click();
  await question.waitFor({ state: 'hidden' });
  // Deleting the conversation removes the means to go back, not the work: the file keeps what the
  // agent wrote.
  expect(readFileSync(at('notes'), 'utf8')).toBe('bread');
});
