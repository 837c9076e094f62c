/*
 * Drives the real program with a scripted model that asks for one tool after another, and checks
 * what a person sees before and after allowing each call. The set-up starts an SSH server, an FTP
 * server and the program, registers them in the page and picks bash, web and files as resources.
 * The lists of calls then run as tasks in the order of TASKS, and they share files: a call may use
 * what an earlier one left on disk, or an id from the result just before it. Where no FTP server
 * can run, nothing is started and the tests are skipped.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentResourceRef } from '../../src/types/agent_resource';
import { improvise, ModelService } from '../peers/model_service';
import { ownUser } from '../peers/own_users';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../peers/vsftpd';
import { saveAgentWork } from './agent_work';
import { label } from './label';
import { type Program, startProgram } from './program';

const model = new ModelService();
const commands = mkdtempSync(join(tmpdir(), 'kv-commands-'));
let program: Program;
let server: SshServer;
let ftp: FtpServer;
let sleep: ChildProcess;
/**
 * The entry `here` is added during set-up, since only the running program knows the reference of
 * its bash. A target without an entry, such as the '' of web_fetch, gives undefined.
 */
const targets: Record<string, AgentResourceRef | undefined> = {
  web: { kind: 'terminal', connectionId: 'web' },
  files: { kind: 'ftp', connectionId: 'files' },
};

beforeAll(async () => {
  if (!canRunFtpServer) return;
  // The made commands come first, so that they win over real ones of the same name.
  const PATH = `${makeCommands()}:/usr/sbin:/usr/bin:/sbin:/bin`;
  const withCommands = startSshServer({ config: [`SetEnv PATH=${PATH}`] });
  [program, server, ftp] = await Promise.all([startProgram(), withCommands, startFtpServer()]);
  // A process for ssh_process_signal to end. It runs under the id of ownUser, since a process
  // takes signals only from its own user or a privileged one.
  sleep = spawn('sleep', ['1000'], { uid: ownUser.id, gid: ownUser.id });
  // No line break at the end: THIS_MACHINE expects the hash of exactly these five characters.
  writeFileSync(here('list'), 'plums');
  server.trustIn(program.dataDir);
  const { page } = program;
  const baseUrl = `http://127.0.0.1:${await model.listen()}`;
  await page.evaluate(saveAgentWork, { baseUrl, host: accessByKey(server) });
  await page.evaluate((access) => window.ftp.add({ name: 'files', ...access }, 'files'), accessToFtp(ftp));
  targets.here = await page.evaluate(async () => {
    const found = await window.localAgent.listEnvironments();
    return found.ok ? found.data.environments.find(({ label }) => label === 'bash')?.ref : undefined;
  });
  // The provider and the connections were added past the panel, so the page has to read them
  // afresh before they can be chosen.
  await page.reload();
  await button(label('aiAgentPanel.open')).click();
  await button(/^选择 AI 可访问的资源/).click();
  await button(label('aiAgentPanel.localEnvironment.load')).click();
  for (const name of ['bash', 'web', 'files']) await page.getByRole('treeitem', { name }).last().click();
  await button(label('word.ok')).click();
  await button(/^选择新任务的 Agent 权限/).click();
  await page.getByRole('switch', { name: label('aiAgentPanel.permission.networkTitle') }).press('Space');
  await page.keyboard.press('Escape');
});
afterAll(async () => {
  // Set-up may have returned early or failed halfway, so these can still be unset.
  sleep?.kill();
  await Promise.all([program?.stop(), server?.stop(), ftp?.stop()]);
  model.close();
  rmSync(commands, { recursive: true, force: true });
});

/** What a server has that a machine of tests may lack: nobody is asked about a call that could only fail. */
function makeCommands(): string {
  const answers = {
    ...{ systemctl: 'active', journalctl: 'Started the shop' },
    ...{ 'apt-get': 'Inst fruit (1.2 Shop [all])', docker: 'status=running' },
  };
  // The answer stands between single quotes in the script, so it must not contain one itself.
  for (const [name, answer] of Object.entries(answers))
    writeFileSync(join(commands, name), `#!/bin/sh\necho '${answer}'\n`, { mode: 0o755 });
  // mkdtempSync opens its folder to the owner alone, but whoever logs in over SSH has to get in,
  // too.
  chmodSync(commands, 0o755);
  return commands;
}

const button = (name: string | RegExp) => program.page.getByRole('button', { name, exact: true });
/**
 * These helpers read program, server and ftp, which are set only during set-up. The lists below
 * are built before that, so the arguments of a Call are a function that runs when the model
 * answers.
 */
const here = (name: string) => join(program.home, name);
const there = (name: string) => join(server.home, name);
const site = (name: string) => join(ftp.home, name);
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** What the model gives a tool, after the result that it has had last. */
type Call = [target: string, name: string, args: (last: string) => object];

/**
 * The quotes around the name keep "id" from matching "changeId": from {"changeId":"c7"},
 * 'changeId' gives c7 and 'id' gives undefined.
 */
const idIn = (text: string, name: string) => new RegExp(`"${name}":"(\\w+)"`).exec(text)?.[1];

/** As it stands on the card: a name alone could be another machine's. */
const machine = (target: string) =>
  ({
    here: '本机 bash',
    web: `web · ${server.user}@127.0.0.1:${server.port}`,
    files: `files · ${ownUser.name}@localhost:${ftp.port}`,
  })[target] ?? '';
/**
 * Flattens arguments into the texts that the card must show: { path: '/a', operations: [{ find:
 * 'one', replace: 'two' }] } gives '/a', 'one' and 'two'. A reference to a connection becomes the
 * name of its machine, not its raw id. An id that wasn't found becomes 'undefined', which is then
 * looked for on the card as well.
 */
function valuesIn(given: unknown): string[] {
  if (typeof given !== 'object' || given === null) return [String(given).trim()];
  return 'connectionId' in given
    ? [machine(String(given.connectionId))]
    : Object.values(given).flatMap(valuesIn);
}

const missingCapability = 'none has it';

/**
 * The order matters: the write turns plums into pears, the rollback takes its changeId from that
 * result and brings plums back, and only then does the hash given to the delete fit again.
 */
const THIS_MACHINE: Call[] = [
  // Its name looks like a secret, which is kept off the disk, but not from the person.
  ['here', 'native_file_create', () => ({ path: here('token=new') })],
  [
    'here',
    'local_file_write_atomic',
    () => ({ path: here('list'), expectedSha256: sha256('plums'), content: 'pears' }),
  ],
  ['here', 'local_file_rollback', (last) => ({ changeId: idIn(last, 'changeId') })],
  [
    'here',
    'local_file_delete',
    () => ({ path: here('list'), expectedSha256: sha256('plums'), mode: 'trash' }),
  ],
  ['here', 'local_command_exec', () => ({ command: 'touch ran', cwd: program.home, missingCapability })],
];
/**
 * One chain over the file a: echo leaves 'one' with a line break, which is why the hash is of
 * 'one\n'. The write and its rollback lead back to 'one', the patch makes it 'eleven', and the
 * file is then moved into the new folder and deleted there. The file b stays behind for the FTP
 * task. The upload needs the id in the result of terminal_exec, so it must follow directly.
 */
const SERVER: Call[] = [
  [
    'web',
    'terminal_exec',
    () => ({ command: 'echo one > a; echo two > b; seq 9999', cwd: server.home, missingCapability }),
  ],
  ['web', 'file_upload_artifact', (last) => ({ artifactId: idIn(last, 'id'), path: there('numbers') })],
  ['web', 'file_read', () => ({ path: there('a') })],
  ['web', 'file_tail', () => ({ path: there('a'), lines: 3 })],
  ['web', 'file_search', () => ({ path: there('a'), query: 'on' })],
  [
    'web',
    'file_write_atomic',
    () => ({ path: there('a'), expectedSha256: sha256('one\n'), content: 'two three\n' }),
  ],
  ['web', 'file_rollback', (last) => ({ changeId: idIn(last, 'changeId') })],
  [
    'web',
    'file_patch_atomic',
    // Some models fill in what they would rather leave out.
    () => ({ path: there('a'), operations: [{ find: 'one', replace: 'eleven' }], validator: '' }),
  ],
  ['web', 'file_chmod', () => ({ path: there('a'), mode: '600' })],
  ['web', 'file_mkdir', () => ({ path: there('folder') })],
  ['web', 'file_rename', () => ({ oldPath: there('a'), newPath: there('folder/a') })],
  ['web', 'file_delete', () => ({ path: there('folder/a') })],
  ['web', 'ssh_network_probe', () => ({ mode: 'tcp', host: '127.0.0.1', port: server.port })],
  ['web', 'ssh_process_signal', () => ({ pid: sleep.pid, signal: 'TERM' })],
];
/** A machine of tests may have none of it, so that only a refusal comes back. */
const PERHAPS_MISSING: Call[] = [
  ['web', 'ssh_journal_query', () => ({ service: 'no-such.service', sinceMinutes: 5 })],
  ['web', 'ssh_service_action', () => ({ service: 'no-such.service', action: 'reload' })],
  ['web', 'ssh_package_action', () => ({ name: 'no-such-package', action: 'install' })],
  ['web', 'docker_container_inspect', () => ({ container: 'shop' })],
  ['web', 'docker_container_logs', () => ({ container: 'shop', lines: 5 })],
  ['web', 'docker_container_action', () => ({ container: 'shop', action: 'restart' })],
  ['', 'web_fetch', () => ({ url: 'http://shop.invalid/plums' })],
];
/**
 * Needs the file b that SERVER has left on the server. The page is searched for 'hell' while it
 * still says hello, then patched and moved; the upload takes its artifactId from the comparison
 * directly before it.
 */
const FTP: Call[] = [
  ['files', 'ftp_mkdir', () => ({ path: site('folder') })],
  ['files', 'ftp_write_guarded', () => ({ path: site('page'), content: 'hello' })],
  ['files', 'ftp_read', () => ({ path: site('page') })],
  ['files', 'ftp_search', () => ({ path: site('page'), query: 'hell' })],
  ['files', 'ftp_patch', () => ({ path: site('page'), operations: [{ find: 'hello', replace: 'goodbye' }] })],
  ['files', 'ftp_rename', () => ({ oldPath: site('page'), newPath: site('folder/page') })],
  [
    'web',
    'resource_compare',
    () => ({
      leftRef: targets.web,
      leftPath: there('b'),
      rightRef: targets.files,
      rightPath: site('folder/page'),
    }),
  ],
  ['files', 'ftp_upload_artifact', (last) => ({ artifactId: idIn(last, 'artifactId'), path: site('copy') })],
  [
    'files',
    'resource_copy',
    () => ({
      sourceRef: targets.web,
      sourcePath: there('b'),
      destinationRef: targets.files,
      destinationPath: site('a'),
    }),
  ],
  ['files', 'ftp_delete', () => ({ path: site('a') })],
];

/** What these tools have put into a file, or into the place of which text. */
const WRITTEN: Record<string, RegExp> = {
  file_upload_artifact: /^\{.*"stdout":"1/,
  file_write_atomic: /^- one\n\+ two three/,
  file_rollback: /^- two three\n\+ one/,
  file_patch_atomic: /^- one\n\+ eleven/,
  ftp_write_guarded: /^hello/,
  ftp_patch: /^- hello\n\+ goodbye/,
  ftp_upload_artifact: /two/,
  resource_copy: /^two/,
};

/**
 * With succeeds: false, a result may say ok or not; it only has to be a result.
 */
const TASKS = [
  { task: 'here', calls: THIS_MACHINE, succeeds: true },
  { task: 'on the server', calls: SERVER, succeeds: true },
  { task: 'by FTP', calls: FTP, succeeds: true },
  { task: 'what may be missing', calls: PERHAPS_MISSING, succeeds: false },
];

test.runIf(canRunFtpServer)('no tool that asks is left out', async () => {
  const tools = await program.page.evaluate(() => window.agent.tools());
  // If the tools can't be listed, this is empty and the comparison fails. Both sides keep
  // duplicates, so a tool that asks has to stand in exactly one place of all TASKS.
  const asking = tools.ok ? tools.data.items.filter(({ risk }) => risk !== 'read') : [];
  const tried = TASKS.flatMap(({ calls }) => calls.map(([, name]) => name));
  // It would ask the real Internet.
  expect([...tried, 'web_search'].sort()).toEqual(asking.map(({ name }) => name).sort());
});

test.runIf(canRunFtpServer).each(TASKS)(
  'all that a tool asks for is shown and done after a yes, and its step tells what it wrote: $task',
  async ({ task, calls, succeeds }) => {
    const { page } = program;
    const given: object[] = [];
    // Each answer is worked out when its question arrives, because the text of that question is
    // the last tool's result. The arguments are kept without targetRef, as the machine is looked
    // for on the card separately.
    const answers = calls.map(([target, name, argumentsOf]) => ({ text }: { text: string }) => {
      const args = argumentsOf(text);
      given.push(args);
      const toolCalls = [{ name, arguments: { ...args, targetRef: targets[target] } }];
      return { text: `I need ${name}.`, toolCalls };
    });
    // The model is shared by all tasks, and results are later matched to calls by position, so old
    // questions must go.
    model.questions.length = 0;
    // Replaces whatever is left of the script. The 14 calls of SERVER make 16 entries: an
    // improvised answer first, one for each call, and the closing text.
    model.script.splice(0, Infinity, improvise, ...answers, { text: `${task}: done` });
    await page.getByRole('textbox', { name: label('aiAgentPanel.taskLabel') }).fill(task);
    await page.keyboard.press('Enter');
    for (const [at, [target, name]] of calls.entries()) {
      const card = page.locator('section[aria-busy]', { hasText: `${name}@` });
      const allow = card.getByRole('button', { name: label('aiAgentPanel.approval.allowOnce') });
      const canAllow = async () => {
        // A long text, which may still be on its way, must be read to its end.
        await card.locator('[tabindex="0"]').first().press('End');
        return allow.isEnabled();
      };
      await expect.poll(canAllow, { message: name }).toBe(true);
      const shown = await card.innerText();
      // Soft, so that one missing value doesn't hide the others or stop the chain of calls.
      for (const value of [machine(target), ...valuesIn(given[at])])
        expect.soft(shown, name).toContain(value);
      // What the model says during a task on this machine isn't kept.
      if (target !== 'here') await page.getByText(`I need ${name}.`).waitFor();
      await allow.click();
    }
    await page.getByText(`${task}: done`).last().waitFor();
    const results = model.questions.filter(({ from }) => from === 'tool').map(({ text }) => text);
    for (const [at, [, name]] of calls.entries())
      expect.soft(results[at], name).toMatch(succeeds ? /^\{"ok":true/ : /^\{"ok":/);
    const run = page.getByRole('article').last();
    await run.getByRole('button', { expanded: false }).click();
    // For SERVER these are four: the upload, the write, the rollback and the patch. The exact
    // count also shows that no other step claims to have written something.
    const wrote = calls.filter(([target, name]) => target !== 'here' && WRITTEN[name]);
    const texts = run.locator('details', { hasText: label('aiAgentPanel.steps.written') });
    await expect.poll(() => texts.count()).toBe(wrote.length);
    for (const [at, [, name]] of wrote.entries()) {
      const text = texts.nth(at);
      await text.locator('summary').click();
      // The uploaded output of seq is long; its beginning is enough for the patterns and keeps a
      // failure readable.
      const read = async () => (await text.locator('[tabindex]').innerText()).slice(0, 200);
      await expect.poll(read, { message: name }).toMatch(WRITTEN[name] ?? '');
    }
  },
);
