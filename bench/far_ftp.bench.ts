// A folder of small files that goes to a server of FTP far away, and comes back, beside `lftp` over as many connections.
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { startFarLine } from '../test/peers/far_line';
import { accessToFtp, startFtpServer } from '../test/peers/vsftpd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

/** In each direction. */
const WAY_MS = 300;
const FILES = 40;
/**
 * `lftp` is told this number; the program is not given it here.
 */
const AT_ONCE = 4;

const server = await startFtpServer();
const line = await startFarLine(server.port, WAY_MS);
const local = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const folder = join(local, 'many');
for (const path of [folder, join(local, 'ours'), join(local, 'theirs')]) mkdirSync(path);
// File 7 holds `7 some text ` 300 times, which is 3,600 bytes, and file 12 holds 3,900. At such
// sizes the trips there and back weigh more than the bytes.
for (let file = 0; file < FILES; file++)
  writeFileSync(join(folder, `${file}`), `${file} some text `.repeat(300));
// Writing a file and removing it again leaves an empty folder on the server for each side to
// upload into.
for (const name of ['ours', 'theirs']) {
  server.write(`${name}/file`, '');
  rmSync(join(server.home, name, 'file'));
}

const program = await startMeasuredProgram();
const access = accessToFtp(line);
/**
 * The session is opened once, ahead of the measuring, and both moves use its id. The login is thus
 * not part of our times.
 */
const id = await program.run(async (given) => {
  const answer = await window.ftpOperator.connect(given);
  if (!answer.ok) throw new Error(answer.error);
  return answer.data;
}, access);

const move = (direction: 'upload' | 'download', into: string, path: string) =>
  program.run(
    async (request) => {
      // The clock runs in the page, so the way between this process and the page does not count.
      const start = performance.now();
      const answer =
        request.direction === 'upload'
          ? await window.ftpOperator.upload(request.id, request.into, [request.path], 2)
          : await window.ftpOperator.download(request.id, request.into, [{ path: request.path, type: 2 }]);
      // A failed transfer ends the benchmark instead of passing for a quick one. The answer itself
      // is taken for the end of the transfer.
      if (!answer.ok) throw new Error(answer.error);
      return performance.now() - start;
    },
    { direction, into, path, id },
  );

/**
 * Starts a new `lftp` for each call, so its start and its login are part of the time. With `-R` as
 * the first word it uploads, without it it downloads.
 */
async function mirror(...words: string[]): Promise<number> {
  const start = performance.now();
  // Without `exit` at the end `lftp` would wait for more commands after the mirror, and the call
  // would not return.
  const script = `set ftp:ssl-allow no; mirror --parallel=${AT_ONCE} ${words.join(' ')}; exit`;
  const address = `ftp://127.0.0.1:${line.port}`;
  await promisify(execFile)('lftp', ['-u', `${access.user},${access.pass}`, '-e', script, address]);
  return performance.now() - start;
}

const [ours, theirs] = ['ours', 'theirs'].map((name) => join(server.home, name)) as [string, string];
compare(
  `${FILES} small files up`,
  [await move('upload', ours, folder)],
  [await mirror('-R', folder, `${theirs}/many`)],
  1.2,
);
// Both sides fetch the folder that our upload has just left on the server, so this has to come
// after the upload. The targets differ, so neither finds files of the other.
compare(
  `${FILES} small files down`,
  [await move('download', join(local, 'ours'), `${ours}/many`)],
  [await mirror(`${ours}/many`, join(local, 'theirs/many'))],
  1.2,
);

await program.stop();
line.close();
await server.stop();
rmSync(local, { recursive: true });
