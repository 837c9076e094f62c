// How the scripts start other programs.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Runs a command in the project's folder; its failure ends this process with the same status. */
export async function run(command, args, { failure, ...options } = {}) {
  const status = await runWithUs(command, args, options);
  if (status === 0) return;
  if (failure) console.error(failure);
  process.exit(status);
}

/** npm is a command file too where the program's launcher is one. */
export function runNpm(args, options = {}) {
  const windows = process.platform === 'win32';
  return runWithUs(windows ? 'npm.cmd' : 'npm', args, { shell: windows, ...options });
}

/** Ends all that the command has started as soon as its fourth file does: with this process, even when that is killed. */
const ENDING_WITH_US = '(read -r _ <&3; kill -KILL 0) & exec "$@" 3<&-';

/**
 * Gives the status. Whatever ends this process ends the command and all that it has started: an installation that went
 * on by itself would take the packages from under the next one.
 */
async function runWithUs(command, args, { stdio = 'inherit', ...options }) {
  const isGroup = process.platform !== 'win32';
  const files = Array.isArray(stdio) ? stdio : [stdio, stdio, stdio];
  const child = isGroup
    ? spawn('sh', ['-c', ENDING_WITH_US, 'sh', command, ...args], {
        cwd: root,
        detached: true,
        ...options,
        stdio: [...files, 'pipe'],
      })
    : spawn(command, args, { cwd: root, ...options, stdio });
  const end = (signal) => {
    try {
      process.kill(isGroup ? -child.pid : child.pid, signal);
    } catch {
      // It has just ended.
    }
  };
  let isEnding = false;
  // First in a way in which scripts of ours among them can do the same.
  const endWithAll = () => {
    isEnding = true;
    end('SIGTERM');
    setTimeout(() => process.exit(1), 1000);
  };
  const endAtOnce = () => end('SIGKILL');
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  for (const signal of signals) process.on(signal, endWithAll);
  process.on('exit', endAtOnce);
  const [status] = await once(child, 'exit').catch((error) => {
    console.error(`${command}: ${error.message}`);
    return [1];
  });
  child.stdio[3]?.destroy();
  if (isEnding) process.exit(1);
  for (const signal of signals) process.off(signal, endWithAll);
  process.off('exit', endAtOnce);
  return status ?? 1;
}

/** Runs a command beside others, and keeps what it says where that would stand among their words. */
export async function start(command, args, options) {
  const child = spawn(command, args, { cwd: root, ...options });
  let said = '';
  for (const output of [child.stdout, child.stderr])
    output?.setEncoding('utf8').on('data', (text) => (said += text));
  const [status] = await once(child, 'close');
  return { status: status ?? 1, said };
}

/** A tool of the project's own packages, which `npx` would take from anywhere else when they are missing. */
export function toolCommand(name) {
  const windows = process.platform === 'win32';
  const file = join(root, 'node_modules', '.bin', windows ? `${name}.cmd` : name);
  return { command: windows ? `"${file}"` : file, options: { shell: windows } };
}

export async function runTool(name, args) {
  const { command, options } = toolCommand(name);
  await run(command, args, options);
}

/** Starts the program as a desktop does, and ends with it. */
export function startProgram(args) {
  openProgram(args).on('exit', (status) => process.exit(status ?? 1));
}

/** It ends when this process is told to, in its own time, with everything saved. */
export function openProgram(args, env = process.env) {
  const windows = process.platform === 'win32';
  const launcher = join(root, 'bin', windows ? 'kv-term.cmd' : 'kv-term');
  // Windows runs command files through its shell only, which ends a name at its first blank.
  const quoted = (text) => (windows ? `"${text}"` : text);
  const program = spawn(quoted(launcher), args.map(quoted), { stdio: 'inherit', env, shell: windows });
  const end = () => program.kill();
  // A terminal's Ctrl+C reaches it by itself.
  const wait = () => {};
  process.on('SIGTERM', end).on('SIGINT', wait);
  program.on('exit', () => process.off('SIGTERM', end).off('SIGINT', wait));
  return program;
}
