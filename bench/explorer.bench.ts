// A folder of ten thousand files on a server, from the double click to its first rows, beside `ls -l` in a session
// of OpenSSH's own client that is open already.
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { accessByKey, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { OpenSftpClient } from './open_ssh';
import { compare } from './report';

const FILES = 10_000;
const ROUNDS = 9;

const server = await startSshServer();
const many = join(server.home, 'many');
mkdirSync(many);
for (let file = 0; file < FILES; file++) writeFileSync(join(many, `file ${file}`), '');
execFileSync('chown', ['-R', '--reference', server.home, many]);

const program = await startMeasuredProgram();
server.trustIn(program.dataDir);
await program.run(openFiles, { ...accessByKey(server), homeDir: server.home });

const client = new OpenSftpClient(server);
await client.time('pwd');

const times: [ours: number[], theirs: number[]] = [[], []];
for (let round = 0; round < ROUNDS; round++) {
  times[0].push(await program.run(timeFolder, 'many'));
  times[1].push(await client.time(`ls -l ${many}`));
}
compare(`${FILES} remote files, first rows`, ...times, 1.2);

client.close();
await program.stop();
await server.stop();

/** In the page, as a person does it from the list of servers. */
async function openFiles(access: object): Promise<void> {
  const seen = async (selector: string, text: string) => {
    const find = () =>
      [...document.querySelectorAll(selector)].find((one) => one.textContent?.includes(text));
    while (!find()) await new Promise(requestAnimationFrame);
    return find();
  };
  await window.terminal.add({ ...access, name: 'bench', osType: 0 } as never);
  const host = await seen('[role=treeitem]', 'bench');
  host?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, button: 2 }));
  ((await seen('[role=menuitem]', '文件')) as HTMLElement).click();
  await seen('[role=row]', 'many');
}

/** In the page: into the folder, and back again. */
async function timeFolder(name: string): Promise<number> {
  const row = (text: string) =>
    [...document.querySelectorAll('.sftp-explorer [data-row-key]')].find((one) =>
      one.textContent?.startsWith(text),
    );
  const appears = async (text: string) => {
    while (!row(text)) await new Promise(requestAnimationFrame);
    // The picture is drawn right after this turn.
    await new Promise((free) => setTimeout(free));
  };
  const start = performance.now();
  row(name)?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
  await appears('file 0');
  const time = performance.now() - start;
  document.querySelector<HTMLElement>('.sftp-explorer [aria-label="返回上级目录"]')?.click();
  await appears(name);
  return time;
}
