// Puts a newer copy of the program in the place of the old one, once the old one has ended.
import { spawn } from 'node:child_process';
import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const [pid, installed, newer, then, workplace] = process.argv.slice(2);
const former = `${installed}.old`;

while (isAlive(Number(pid))) await wait(50);
rmSync(former, { recursive: true, force: true });
renameSync(installed, former);
try {
  renameSync(newer, installed);
} catch {
  // The old copy works; the update can be asked for again.
  renameSync(former, installed);
}
if (then === 'restart') {
  const windows = process.platform === 'win32';
  const launcher = join(installed, 'bin', windows ? 'kv-term.cmd' : 'kv-term');
  const options = { detached: true, stdio: 'ignore', cwd: installed, shell: windows };
  // The shell of Windows ends a name at its first blank.
  if (existsSync(launcher)) spawn(windows ? `"${launcher}"` : launcher, options).unref();
}
rmSync(former, { recursive: true, force: true });
try {
  // Holds this script and the Node that runs it, copied there for this one time. Windows keeps what is running.
  rmSync(workplace, { recursive: true, force: true });
} catch {}

function isAlive(id) {
  try {
    process.kill(id, 0);
    return true;
  } catch {
    return false;
  }
}
