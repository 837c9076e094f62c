import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { LIBRARY } from './in_thread';

/**
 * This script ends when the program that has started it ends or crashes: nobody else could end it, and until
 * then nobody could write. A second thread listens for that, because the first one hears nothing while SQLite
 * works.
 */
const REWRITE = `
  const { Worker } = require('node:worker_threads');
  const [library, file, version] = process.argv.slice(1);
  process.stdin.resume().on('close', () => process.kill(process.pid, 'SIGKILL'));
  new Worker(\`
    const [library, file, version] = require('node:worker_threads').workerData;
    const database = new (require(library))(file, { fileMustExist: true });
    database.pragma('wal_autocheckpoint = 0');
    database.exec('VACUUM');
    database.pragma('user_version = ' + version);
  \`, { eval: true, workerData: [library, file, version] }).on('exit', (status) => process.exit(status));
`;

let running: ChildProcess | undefined;

/**
 * Writes a database file anew, without the places that still hold deleted texts, and then notes a version in
 * it. SQLite keeps all writers waiting for that, for seconds if the file is large. So a process of its own
 * does it, which `stopRewriting` ends at once; the file is then as it was. Gives whether it was done.
 */
export async function rewriteFile(file: string, version: number): Promise<boolean> {
  const child = spawn(process.execPath, ['-e', REWRITE, LIBRARY, file, String(version)], {
    stdio: ['pipe', 'ignore', 'inherit'],
    windowsHide: true,
  });
  running = child;
  child.unref();
  try {
    const [status, signal] = await once(child, 'exit');
    if (status) throw new Error(`${file} could not be written anew.`);
    return signal === null;
  } finally {
    running = undefined;
  }
}

/** Call this before writing to the file. */
export function stopRewriting(): void {
  running?.kill('SIGKILL');
}
