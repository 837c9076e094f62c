// Brings packages and build up to date; plain Node, since it runs before anything is installed.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { root, runNpm } from './commands.mjs';
import { requireSystem } from './system.mjs';
import { inTurn } from './turn.mjs';

const BUILT_FROM = [
  'src',
  'scripts',
  'resources',
  'package.json',
  'package-lock.json',
  ...readdirSync(root).filter((name) => /^vite\..*config\.ts$/.test(name)),
];
const PACKAGES = join(root, 'node_modules');
const LAST_PACKAGES = join(root, 'dist', 'last-packages');
/** With npm's own patience, whoever has no network would wait for the last build for more than a minute. */
const IMPATIENT = '--fetch-retries=1';

/** No room, or no right to write, as Node and the bundler say it. */
const UNWRITABLE = /ENOSPC|EDQUOT|EROFS|EACCES|os error (13|28|30|122)\b/;

/**
 * Packages first, then the build: each only when what it is made from has changed. A build that is to be tried takes
 * the last one's place once its window stands.
 */
export async function prepare({ isTried = false } = {}) {
  // Without a last one there is nothing to go back to.
  const hasLast = isTried && existsSync(join(root, 'dist', 'current'));
  if (!(await updatePackages())) {
    // That would hide a mistake of whoever works on the program.
    if (!hasLast || !isLockInStep()) process.exit(1);
    console.error(
      "The lines above say why this version can't have its packages. The last build starts instead.",
    );
    return;
  }
  // What is ours of the pseudo-terminal library changes without any package.
  await import('./build_pty.mjs');
  await inTurn('it builds the program', async () => {
    const madeFrom = hashSources();
    if (isTried && isMadeFrom('next', madeFrom)) return;
    if (isMadeFrom('current', madeFrom)) {
      // `next` was built from sources that have been replaced since.
      rmSync(join(root, 'dist', 'next'), { force: true });
      return;
    }
    console.log('Building …');
    const { buildAll } = await import('./build.mjs');
    try {
      await buildAll({ isTried: hasLast });
    } catch (error) {
      // That is no mistake in the sources, and whoever has to make room may need the program for it.
      if (!hasLast || !UNWRITABLE.test(error.message)) throw error;
      const [reason] = error.message.split('Stack backtrace');
      console.error(`${reason}\nThis version can't be written here. The last build starts instead.`);
    }
  });
}

/** For a fresh clone; whoever works in an older one updates it when they like. */
export async function installFirstPackages() {
  if (!existsSync(join(PACKAGES, '.package-lock.json'))) await installPackages();
}

/** `needs` are those of the system beside what every start takes. */
export async function installPackages(needs) {
  if (!(await updatePackages(needs))) process.exit(1);
}

async function updatePackages(needs = []) {
  return inTurn('it installs packages', async () => {
    requireSystem(['compiler', 'browser', 'fonts', 'desktop', 'dialogs', ...needs]);
    const lock = createHash('sha256')
      .update(readFileSync(join(root, 'package-lock.json')))
      .digest('hex');
    const stamp = join(PACKAGES, '.installed-lock');
    const installed = readIfPresent(stamp);
    // Native parts serve only the kind of Node that they were installed with.
    const nodeStamp = join(PACKAGES, '.installed-node');
    const isOtherNode = !['', process.versions.modules].includes(readIfPresent(nodeStamp));
    if (installed === lock && !isOtherNode) return true;
    console.log(
      installed
        ? 'Installing packages …'
        : 'The first start takes a few minutes: it installs packages, compiles those with native parts, and builds.',
    );
    // A complete installation is only brought up to date, which spares a minute of compiling.
    const isDone = await (installed && !isOtherNode ? changePackages(stamp) : replacePackages());
    if (!isDone) return false;
    writeFileSync(stamp, lock);
    writeFileSync(nodeStamp, process.versions.modules);
    return true;
  });
}

/** What npm can't finish, it takes back. Only a change that was broken off leaves no stamp. */
async function changePackages(stamp) {
  const aside = `${stamp}-before`;
  renameSync(stamp, aside);
  const isDone = (await runNpm(['install', '--no-save', IMPATIENT])) === 0;
  // On a full disk it could not be written anew.
  if (isDone) rmSync(aside);
  else renameSync(aside, stamp);
  return isDone;
}

/** Here npm begins by deleting all that is there, and may then find no network. */
async function replacePackages() {
  if (existsSync(PACKAGES) && !existsSync(LAST_PACKAGES)) renameSync(PACKAGES, LAST_PACKAGES);
  const hasLast = existsSync(LAST_PACKAGES);
  const isDone = (await runNpm(['ci', ...(hasLast ? [IMPATIENT] : [])])) === 0;
  if (!isDone && hasLast) {
    rmSync(PACKAGES, { recursive: true, force: true });
    renameSync(LAST_PACKAGES, PACKAGES);
  }
  rmSync(LAST_PACKAGES, { recursive: true, force: true });
  return isDone;
}

/** False where somebody has changed one of the two files and not the other. */
function isLockInStep() {
  const [wanted, { packages }] = ['package.json', 'package-lock.json'].map((name) =>
    JSON.parse(readFileSync(join(root, name), 'utf8')),
  );
  return ['dependencies', 'devDependencies'].every((kind) =>
    isDeepStrictEqual(wanted[kind], packages[''][kind]),
  );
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
