// Brings packages and build up to date; plain Node, since it runs before anything is installed.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { requireSystem } from './system.mjs';

export const root = fileURLToPath(new URL('..', import.meta.url));
const BUILT_FROM = [
  'src',
  'scripts',
  'resources',
  'package.json',
  'package-lock.json',
  ...readdirSync(root).filter((name) => /^vite\..*config\.ts$/.test(name)),
];

/** Runs a command in the project's folder; its failure ends this process with the same status. */
export function run(command, args, { failure, ...options } = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (error) console.error(`${command}: ${error.message}`);
  if (status === 0) return;
  if (failure) console.error(failure);
  process.exit(status ?? 1);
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

export function runTool(name, args) {
  const { command, options } = toolCommand(name);
  run(command, args, options);
}

/** npm is a command file too where the program's launcher is one. */
export function runNpm(args, options = {}) {
  const windows = process.platform === 'win32';
  run(windows ? 'npm.cmd' : 'npm', args, { shell: windows, ...options });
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

/**
 * Packages first, then the build: each only when what it is made from has changed. A build that is to be tried takes
 * the last one's place once its window stands.
 */
export async function prepare({ isTried = false } = {}) {
  installPackages();
  // What is ours of the pseudo-terminal library changes without any package.
  await import('./build_pty.mjs');
  const madeFrom = hashSources();
  if (isTried && isMadeFrom('next', madeFrom)) return;
  if (isMadeFrom('current', madeFrom)) {
    // Of sources that were there in between.
    rmSync(join(root, 'dist', 'next'), { force: true });
    return;
  }
  console.log('Building …');
  const { buildAll } = await import('./build.mjs');
  // Without a last one there is nothing to go back to.
  await buildAll({ isTried: isTried && existsSync(join(root, 'dist', 'current')) });
}

/** For a fresh clone; whoever works in an older one updates it when they like. */
export function installFirstPackages() {
  if (!existsSync(join(root, 'node_modules', '.package-lock.json'))) installPackages();
}

/** `needs` are those of the system beside what every start takes. */
export function installPackages(needs = []) {
  requireSystem(['compiler', 'browser', 'fonts', 'desktop', 'dialogs', ...needs]);
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const stamp = join(root, 'node_modules', '.installed-lock');
  const installed = readIfPresent(stamp);
  // Native parts serve only the kind of Node that they were installed with.
  const nodeStamp = join(root, 'node_modules', '.installed-node');
  const isOtherNode = !['', process.versions.modules].includes(readIfPresent(nodeStamp));
  if (installed === lock && !isOtherNode) return;
  console.log(
    installed
      ? 'Installing packages …'
      : 'The first start takes a few minutes: it installs packages, compiles those with native parts, and builds.',
  );
  // A complete installation is only brought up to date, which spares a minute of compiling.
  rmSync(stamp, { force: true });
  runNpm(installed && !isOtherNode ? ['install', '--no-save'] : ['ci']);
  writeFileSync(stamp, lock);
  writeFileSync(nodeStamp, process.versions.modules);
}

/** Times tell nothing: what is unpacked over an older copy has those of its making. */
export function hashSources() {
  // Native packages serve one kind of Node, and the launcher starts the one that is named in the build.
  const hash = createHash('sha256').update(process.execPath + process.versions.modules);
  const add = (path) => {
    if (statSync(path).isDirectory()) {
      for (const name of readdirSync(path).sort()) if (!name.includes('.generated.')) add(join(path, name));
    } else hash.update(path.slice(root.length)).update('\0').update(readFileSync(path)).update('\0');
  };
  for (const name of BUILT_FROM) add(join(root, name));
  return hash.digest('hex');
}

function isMadeFrom(place, madeFrom) {
  const [, build = ''] = readIfPresent(join(root, 'dist', place)).split('\n');
  return build !== '' && readIfPresent(join(root, 'dist', build, 'made-from')) === madeFrom;
}

function readIfPresent(file) {
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}
