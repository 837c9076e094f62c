/*
 * Saves and reads texts through real SFTP sessions, mostly against an SSH server on this machine
 * whose files the tests also read and change directly, as another user would. Where a server must
 * misbehave, a method of the session's `files` is replaced, or a scripted server answers instead.
 * Sessions and known hosts are shared by all tests, so a server's key is added before a session is
 * opened to it. Each test then passes the session's id to the functions under test.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import ssh2, { type Attributes } from 'ssh2';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { startScriptedServer } from '../../../test/peers/scripted_ssh';
import { startSlowLine } from '../../../test/peers/slow_line';
import { accessByKey, accessTo, type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { TEXT_CHANGED } from '../../types/remote_text';
import type { RemoteFiles } from '../server/remote_files';
import { knownHosts } from '../trust/known_hosts';
import { readText, writeNewText, writeText } from './content';
import { inSession, sftpSessions } from './sessions';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(async () => {
  await sftpSessions().quit();
  handles.close();
});

async function open(server: SshServer, port = server.port): Promise<string> {
  // The key is filed under the port that the client connects to, which is the slow line's port
  // when one stands between.
  knownHosts().add({ host: server.host, port }, server.hostKey);
  const { id } = await sftpSessions().open({ ...accessByKey(server), port });
  // `open` can give the id before the session can be looked up, and the tests need its `files` at
  // once.
  await until(() => expect(sftpSessions().get(id)).toBeDefined());
  return id;
}

/** Writes a file that every user of the server may change. */
function write(server: SshServer, text: string): string {
  const file = join(server.home, 'file');
  writeFileSync(file, text);
  // The rights that a new file gets from `writeFileSync` are cut by the umask, so they are set
  // separately.
  chmodSync(file, 0o666);
  return file;
}

test('a line that is lost while a text is saved leaves the old one whole', async () => {
  const server = await startSshServer();
  const line = await startSlowLine(server.port, 1_000_000);
  const old = 'old '.repeat(100_000);
  const file = write(server, old);
  const id = await open(server, line.port);
  const files = sftpSessions().get(id)?.files as RemoteFiles;
  // Bound before the spy takes its place; calling `files.write` from inside the spy would call the
  // spy again without end.
  const send = files.write.bind(files);
  vi.spyOn(files, 'write').mockImplementation(async (...part) => {
    await send(...part);
    // Cuts the line only after a write has gone through, so the saving has begun and can't finish.
    line.cut();
  });
  await expect(writeText(inSession(id), file, 'new '.repeat(100_000))).rejects.toThrow();
  // Compared outside `expect`, so a failure reports a plain false and not 400,000 characters.
  expect(readFileSync(file, 'utf8') === old).toBe(true);
  line.close();
  await server.stop();
});

// The second rule runs only a command that ends in `sftp-server`. Any other one prints Welcome and
// still ends with success, so a good exit status doesn't prove that a command was run.
test.each([
  'ForceCommand internal-sftp',
  'ForceCommand sh -c \'case "$SSH_ORIGINAL_COMMAND" in *sftp-server) exec $SSH_ORIGINAL_COMMAND; esac; echo Welcome\'',
])('a login that may run no commands can save all the same: %s', async (rule) => {
  const server = await startSshServer({ config: [rule] });
  const file = write(server, 'a longer old text');
  const id = await open(server);
  // First a shorter text, then a longer one. Writing `new` over the 17 old characters without
  // cutting the rest off would leave `newonger old text`.
  for (const text of ['new', 'new and longer than before']) {
    await writeText(inSession(id), file, text);
    expect(readFileSync(file, 'utf8')).toBe(text);
  }
  await server.stop();
});

// Each row is spread into arguments, so the list of rules needs brackets of its own to arrive as
// one array.
test.each([[[]], [['ForceCommand internal-sftp']]])(
  'nothing of an old text stays where a server tells no sizes: %j',
  async (config) => {
    const server = await startSshServer({ config });
    const file = write(server, 'a longer old text');
    const id = await open(server);
    const files = sftpSessions().get(id)?.files as RemoteFiles;
    const { statsOf } = files;
    // `statsOf` was taken off its object above, so `call` has to give it back its `this`.
    vi.spyOn(files, 'statsOf').mockImplementation(async (open) =>
      Object.assign(await statsOf.call(files, open), { size: 0, hasSize: false }),
    );
    await writeText(inSession(id), file, 'new');
    expect(readFileSync(file, 'utf8')).toBe('new');
    await server.stop();
  },
);

test('a text is saved only over what was loaded, also when somebody changes it while the new one is sent', async () => {
  const server = await startSshServer();
  const file = write(server, 'theirs');
  const id = await open(server);
  // The list holds the contents that may be replaced, and one match is enough: `theirs` is
  // refused, `loaded` is accepted.
  const save = () => writeText(inSession(id), file, 'mine', ['old', 'loaded']);
  const refused = { code: TEXT_CHANGED };
  await expect(save()).rejects.toMatchObject(refused);
  write(server, 'loaded');
  const files = sftpSessions().get(id)?.files as RemoteFiles;
  const send = files.write.bind(files);
  const sending = vi.spyOn(files, 'write').mockImplementation(async (...part) => {
    await send(...part);
    // The file still matched when the save began, so only another look after the sending can
    // notice this change.
    write(server, 'changed meanwhile');
  });
  await expect(save()).rejects.toMatchObject(refused);
  expect(readFileSync(file, 'utf8')).toBe('changed meanwhile');
  // Otherwise the next save would be disturbed in the same way and refused again.
  sending.mockRestore();
  write(server, 'loaded');
  await save();
  expect(readFileSync(file, 'utf8')).toBe('mine');
  await expect(writeNewText(inSession(id), file, 'new')).rejects.toMatchObject({ code: 'FILE_EXISTS' });
  await server.stop();
});

test('where nothing can lie beside a text, it is looked at all the same before it is written over', async () => {
  const server = await startSshServer();
  const file = write(server, 'theirs');
  const id = await open(server);
  const files = sftpSessions().get(id)?.files as RemoteFiles;
  const openFile = files.open.bind(files);
  vi.spyOn(files, 'open').mockImplementation(async (path, mode, rights) => {
    const { PERMISSION_DENIED } = ssh2.utils.sftp.STATUS_CODE;
    // Refuses only new files, with the code a real server would send. Opening the existing file
    // still works, so the text can be saved only by writing over it.
    if (mode === 'create') throw Object.assign(new Error('Permission denied'), { code: PERMISSION_DENIED });
    return openFile(path, mode, rights);
  });
  // Refused because `theirs` isn't in the list. The same call with `theirs` in it goes through
  // below, which shows that the content decides and not the missing right to create files.
  await expect(writeText(inSession(id), file, 'mine', ['old'])).rejects.toMatchObject({ code: TEXT_CHANGED });
  expect(readFileSync(file, 'utf8')).toBe('theirs');
  await writeText(inSession(id), file, 'mine', ['theirs']);
  expect(readFileSync(file, 'utf8')).toBe('mine');
  await server.stop();
});

/** Starts a server that has one file, and reports any size for it. */
function serveText(text: string, size: number | undefined) {
  return startScriptedServer({
    session(session) {
      session.on('sftp', (accept) => {
        const files = accept();
        // An unknown size is left out of the attributes altogether, which differs from a size of
        // 0.
        const attributes = { mode: 0o100644, ...(size !== undefined && { size }) } as Attributes;
        files.on('STAT', (id) => files.attrs(id, attributes));
        files.on('OPEN', (id) => files.handle(id, Buffer.from('file')));
        files.on('READ', (id, _, offset, length) => {
          // Past the end this part is empty, and the answer is EOF. That is the one reliable sign
          // of where the text ends, whatever size was reported.
          const part = Buffer.from(text).subarray(offset, offset + length);
          if (part.length > 0) files.data(id, part);
          else files.status(id, ssh2.utils.sftp.STATUS_CODE.EOF);
        });
        files.on('CLOSE', (id) => files.status(id, ssh2.utils.sftp.STATUS_CODE.OK));
      });
    },
  });
}

// The text has 8 bytes. A reader that stopped at a reported size of 3 would give `the`, and 2 **
// 63 is beyond the integers that a number holds exactly.
test.each([undefined, 2 ** 63, 3])('a file whose size a server gives as %s is read whole', async (size) => {
  const server = await serveText('the text', size);
  knownHosts().add(server, server.hostKey);
  const { id } = await sftpSessions().open(accessTo(server));
  await until(() => expect(sftpSessions().get(id)).toBeDefined());
  expect(await readText(inSession(id), '/file')).toMatchObject({ text: 'the text', readOnly: false });
  await sftpSessions().close(id);
  await server.close();
});
