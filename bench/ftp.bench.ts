// Files over FTP, from the request of the page to the end, beside the usual clients of the command line.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { accessToFtp, startFtpServer } from '../test/peers/vsftpd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

const ROUNDS = 5;
const FILE_MB = 1024;
const FILES = 1000;

const server = await startFtpServer(['log_ftp_protocol=NO']);
const local = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const many = join(local, 'many');
mkdirSync(many);
// File 7 gets 3,600 bytes and file 999 gets 4,200. All thousand come to about 4.2 MB, so the work
// for each file outweighs the bytes.
for (let file = 0; file < FILES; file++)
  writeFileSync(join(many, `${file}`), `${file} some text `.repeat(300));
const file = join(local, 'file');
// The path is given to the shell as `$0` and not written into the command, so no character in it
// can be taken for syntax. Random bytes cannot be made smaller on the way.
execFileSync('sh', ['-c', `head -c ${FILE_MB}M /dev/urandom > "$0"`, file]);
/**
 * The server's helper makes the file empty and names its path, then `cp` fills it. Copying onto a
 * file that exists keeps its owner and its rights.
 */
const remote = server.write('file', '');
execFileSync('cp', [file, remote]);

const program = await startMeasuredProgram();
const access = accessToFtp(server);
/**
 * One session for all rounds, opened ahead of the clock. The other clients log in anew each time,
 * within their times.
 */
const session = await program.run(async (given) => {
  const answer = await window.ftpOperator.connect(given);
  if (!answer.ok) throw new Error(answer.error);
  return answer.data;
}, access);

async function ours(request: {
  direction: 'upload' | 'download';
  into: string;
  path: string;
}): Promise<number> {
  return program.run(
    async ({ direction, into, path, id }) => {
      const start = performance.now();
      const answer =
        direction === 'upload'
          ? await window.ftpOperator.upload(id, into, [path], 2)
          : await window.ftpOperator.download(id, into, [{ path, type: 1 }]);
      if (!answer.ok) throw new Error(answer.error);
      return performance.now() - start;
    },
    { ...request, id: session },
  );
}

/**
 * Blocks this process until the command has ended, and throws if it fails. Start, login and
 * transfer are all in the time.
 */
function timed(command: string, args: string[]): number {
  const start = performance.now();
  execFileSync(command, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  return performance.now() - start;
}

const address = `ftp://127.0.0.1:${server.port}`;
const login = `${access.user}:${access.pass}`;
const curl = (...args: string[]) => timed('curl', ['-s', '-S', '--user', login, ...args]);

/** Each time into a new folder, as a person's first transfer goes. */
function newFolder(parent: string): string {
  // `mkdtemp` makes a folder that its owner alone may enter. It therefore takes over the owner of
  // the parent, or the server's user could not write into the ones in its home.
  const folder = mkdtempSync(join(parent, 'to-'));
  execFileSync('chown', ['--reference', parent, folder]);
  return folder;
}

/**
 * Runs both sides in turn, ours first, and never at once. The parent decides where the new folders
 * lie: on this side for downloads, in the server's home for uploads.
 */
async function alternate(
  parent: string,
  mine: (into: string) => Promise<number>,
  other: (into: string) => number,
): Promise<[ours: number[], theirs: number[]]> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    const folders = [newFolder(parent), newFolder(parent)] as const;
    times[0].push(await mine(folders[0]));
    times[1].push(other(folders[1]));
    // Removed after each round, so at most two copies of the 1 GiB lie beside the sources, and not
    // ten.
    for (const folder of folders) rmSync(folder, { recursive: true });
  }
  return times;
}

const down = await alternate(
  local,
  (into) => ours({ direction: 'download', into, path: remote }),
  (into) => curl('-o', join(into, 'file'), `${address}/${remote}`),
);
compare(`${FILE_MB} MB down`, ...down, 1.5);
/**
 * The folder is a full path, so two slashes follow the port, which curl reads as a path from the
 * root. The slash at the end makes it keep the file's own name.
 */
const up = await alternate(
  server.home,
  (into) => ours({ direction: 'upload', into, path: file }),
  (into) => curl('-T', file, `${address}/${into}/`),
);
compare(`${FILE_MB} MB up`, ...up, 2);
const folders = await alternate(
  server.home,
  (into) => ours({ direction: 'upload', into, path: many }),
  (into) => {
    // The target ends in the name of the source, so that for `many` the files land in `many`
    // within the new folder. The `exit` that is added below ends `lftp`, which would otherwise
    // wait for more.
    const script = `set ftp:ssl-allow no; mirror -R ${many} ${join(into, basename(many))}`;
    return timed('lftp', ['-u', `${access.user},${access.pass}`, '-e', `${script}; exit`, address]);
  },
);
compare(`${FILES} small files up`, ...folders, 1.2);

await program.stop();
await server.stop();
rmSync(local, { recursive: true });
