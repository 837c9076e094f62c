// Puts a newer copy of the program in the place of the old one, once the old one has ended.
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const [pid, installed, newer, then, workplace, ...programArguments] = process.argv.slice(2);

// A session that ends just now must not end this between two steps.
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => {});
while (isAlive(Number(pid))) await wait(50);
try {
  if (!exchange()) replace();
} catch (error) {
  // The old copy works; the update can be asked for again.
  console.error(error);
}
if (then === 'restart') restart();
for (const leftover of [newer, workplace]) {
  try {
    // The workplace holds this script and the Node that runs it. Windows keeps what is running.
    rmSync(leftover, { recursive: true, force: true });
  } catch {}
}

/** In one step, so that the program's folder is there at every moment. False where the system has none for it. */
function exchange() {
  if (process.platform === 'win32') return false;
  try {
    const library = createRequire(join(newer, 'package.json'))('koffi').load(null);
    if (process.platform === 'darwin') {
      const RENAME_SWAP = 2;
      return library.func('int renamex_np(str, str, uint)')(installed, newer, RENAME_SWAP) === 0;
    }
    const AT_FDCWD = -100;
    const RENAME_EXCHANGE = 2;
    const rename = library.func('int renameat2(int, str, int, str, uint)');
    return rename(AT_FDCWD, installed, AT_FDCWD, newer, RENAME_EXCHANGE) === 0;
  } catch {
    return false;
  }
}

function replace() {
  // A name of its own: whatever else lies beside the program is somebody's.
  const place = mkdtempSync(`${installed}.old-`);
  const former = join(place, 'copy');
  try {
    renameSync(installed, former);
    try {
      renameSync(newer, installed);
    } catch (error) {
      renameSync(former, installed);
      throw error;
    }
  } finally {
    if (existsSync(installed)) rmSync(place, { recursive: true, force: true });
  }
}

function restart() {
  const windows = process.platform === 'win32';
  const launcher = join(installed, 'bin', windows ? 'kv-term.cmd' : 'kv-term');
  if (!existsSync(launcher)) return;
  // The shell of Windows ends a name at its first blank.
  const quoted = (text) => (windows ? `"${text}"` : text);
  const options = { detached: true, stdio: 'ignore', cwd: installed, shell: windows };
  spawn(quoted(launcher), programArguments.map(quoted), options).unref();
}

function isAlive(id) {
  try {
    process.kill(id, 0);
    return true;
  } catch {
    return false;
  }
}
