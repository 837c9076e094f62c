// Run by copies from before each build was whole: they have unpacked this release beside themselves, copied this file
// out and end. Gives them its build, and starts them again.
import { readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const [pid, installed, release, then, workplace, ...programArguments] = process.argv.slice(2);

// A session that ends just now must not end this between two steps.
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(signal, () => {});
const [, build] = readFileSync(join(release, 'dist', 'current'), 'utf8').split('\n');
const { addRelease, startLauncher } = createRequire(import.meta.url)(
  join(release, 'dist', build, 'main', 'builds.cjs'),
);
while (isAlive(Number(pid))) await wait(50);
try {
  addRelease(release, installed);
} catch (error) {
  // The old build works; the update can be asked for again.
  console.error(error);
}
if (then === 'restart') startLauncher(programArguments, installed);
for (const leftover of [release, workplace]) {
  try {
    // The workplace holds this script and the Node that runs it. Windows keeps what is running.
    rmSync(leftover, { recursive: true, force: true });
  } catch {}
}

function isAlive(id) {
  try {
    process.kill(id, 0);
    return true;
  } catch {
    return false;
  }
}
