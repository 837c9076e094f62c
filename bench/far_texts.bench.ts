// A small text that is saved on a server far away, beside what the bare protocol takes to write a file.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { Client as FtpClient } from 'basic-ftp';
import type { SFTPWrapper } from 'ssh2';
import { ssh2 } from '../src/class/ssh/library';
import { startFarLine } from '../test/peers/far_line';
import { accessByKey, startSshServer } from '../test/peers/sshd';
import { accessToFtp, startFtpServer } from '../test/peers/vsftpd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

const ROUNDS = 5;
/** In each direction. */
const WAY_MS = 100;

const program = await startMeasuredProgram();

/**
 * Lets both sides save in turn, one save at a time. Our side gets the new text and the one before
 * it: `text 1` over `text 0` in the first round, `text 2` over `text 1` in the second. The file
 * must therefore hold `text 0` at the start, and no save may be left out.
 */
async function alternate(
  name: string,
  goal: string,
  ours: (text: string, loaded: string) => Promise<unknown>,
  bare: (text: string) => Promise<unknown>,
): Promise<void> {
  const times: [number[], number[]] = [[], []];
  // The clock runs in this process, so our times also hold the way to the page and back, which the
  // bare client does not have.
  const timed = async (all: number[], work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    all.push(performance.now() - start);
  };
  for (let round = 0; round < ROUNDS; round++) {
    await timed(times[0], () => ours(`text ${round + 1}`, `text ${round}`));
    await timed(times[1], () => bare(`text ${round}`));
  }
  compare(`a text saved over ${name}, ${2 * WAY_MS} ms there and back`, ...times, goal);
}

async function overSsh(): Promise<void> {
  const server = await startSshServer();
  const line = await startFarLine(server.port, WAY_MS);
  // The key stands under the port of the line, through which the program connects, and has to be
  // noted before it does.
  appendFileSync(join(program.dataDir, 'known_hosts'), `[127.0.0.1]:${line.port} ${server.hostKeys[0]}\n`);
  const path = join(server.home, 'text');
  // Runs in the page and can use nothing of this file, so the access and the path are handed to
  // it.
  const open = async ({ access, path }: { access: ReturnType<typeof accessByKey>; path: string }) => {
    // Listens before it connects, so that the news of the open session cannot come too early to be
    // heard.
    const isOpen = new Promise<void>((done) => {
      window.sftp_callbacks.on((event) => event.type === 'status' && event.status === 1 && done());
    });
    const session = await window.sftp.connection(access);
    if (!session.ok) throw new Error(session.error);
    await isOpen;
    // Makes the file with the text that the first timed save names as the one before it.
    await window.sftp.writeNewFile(session.data, path, 'text 0');
    return session.data;
  };
  const id = await program.run(open, { access: { ...accessByKey(server), port: line.port }, path });
  // Also runs in the page. A save that is refused throws, so it cannot enter the times as a quick
  // one.
  const save = async ([id, path, text, loaded]: [string, string, string, string]) => {
    const answer = await window.sftp.writeFile(id, path, text, [loaded]);
    if (!answer.ok) throw new Error(answer.error);
  };

  const { user: username, privateKey } = server;
  const client = new (ssh2().Client)();
  await new Promise((ready) => {
    client.on('ready', ready as () => void).connect({ port: line.port, username, privateKey });
  });
  // The channel is opened ahead of the measuring and serves all rounds, so what is timed is the
  // writing alone.
  const files = await new Promise<SFTPWrapper>((opened, fail) => {
    client.sftp((error, found) => (error ? fail(error) : opened(found)));
  });
  // The file is opened, written and closed, and each of these waits for its answer. At 200 ms
  // there and back that makes at least 600 ms, against a goal of 1200 ms for the program.
  const write = (text: string) =>
    new Promise<void>((done, fail) => {
      files.writeFile(join(server.home, 'bare'), text, (error) => (error ? fail(error) : done()));
    });
  await alternate('SSH', '1200 ms', (text, loaded) => program.run(save, [id, path, text, loaded]), write);
  // Listens for the close before it asks for it, and waits, so that the line and the server go
  // after their client has left.
  await new Promise((closed) => client.once('close', closed as () => void).end());
  line.close();
  await server.stop();
}

async function overFtp(): Promise<void> {
  const server = await startFtpServer();
  const line = await startFarLine(server.port, WAY_MS);
  // The file is put on the server directly, not over the line, with the text that the first save
  // expects to replace.
  const path = server.write('text', 'text 0');
  const access = accessToFtp({ port: line.port });
  // Login and a first listing are over before the measuring, so the first save is not the first
  // request of its session.
  const id = await program.run(async (given) => {
    const session = await window.ftpOperator.connect(given);
    if (!session.ok) throw new Error(session.error);
    await window.ftpOperator.list(session.data);
    return session.data;
  }, access);
  const save = async ([id, path, text, loaded]: [string, string, string, string]) => {
    const answer = await window.ftpOperator.writeFileText(id, path, text, [loaded]);
    if (!answer.ok) throw new Error(answer.error);
  };

  const client = new FtpClient();
  // The bare client logs in once as well, and keeps this connection through all rounds.
  await client.access({ host: '127.0.0.1', port: line.port, user: access.user, password: access.pass });
  const bare = join(server.home, 'bare');
  // A stream can be read once, so the bare side makes a new one for each upload.
  await alternate(
    'FTP',
    '2500 ms',
    (text, loaded) => program.run(save, [id, path, text, loaded]),
    (text) => client.uploadFrom(Readable.from([text]), bare),
  );
  client.close();
  line.close();
  await server.stop();
}

// One after the other, since both use the same program and would disturb each other's times.
await overSsh();
await overFtp();
await program.stop();
