// Gives a build the packages that it runs with, so that nobody who installs others takes them from under it.
import { constants, copyFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './commands.mjs';

/** Needed only to compile others. */
const BUILD_TOOLS = ['buildcheck', 'nan', 'node-addon-api', 'node-gyp', 'prebuild-install'];
/** Folders within a package that the program never reads. */
const UNUSED_FOLDERS = ['deps', 'docs', 'examples', 'test', 'tests', 'website', 'autogen'];
/** Sources, objects, types and maps. */
const UNUSED_FILES = /\.(c|cc|cpp|cxx|h|hpp|asm|S|gypi?|mk|o|a|d|lib|pdb|map|ts|mts|cts)$/;

export function copyPackages(target) {
  for (const place of neededPackages()) copyFolder(place, join(target, place), UNUSED_FOLDERS);
}

/** Where each of them lies, those included that others of them need. */
function neededPackages() {
  const { packages } = JSON.parse(readFileSync(join(root, 'node_modules', '.package-lock.json'), 'utf8'));
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const found = new Set();
  const take = (names, from, isOptional = false) => {
    for (const name of Object.keys(names ?? {})) {
      if (BUILD_TOOLS.includes(name)) continue;
      const place = findPackage(packages, name, from);
      if (!place && !isOptional)
        throw new Error(`The package ${name} is not installed: npm start does that.`);
      if (!place || found.has(place)) continue;
      found.add(place);
      take(packages[place].dependencies, place);
      take(packages[place].optionalDependencies, place, true);
    }
  };
  take(dependencies, '');
  return found;
}

/** The nearest one counts, as for Node. */
function findPackage(packages, name, from) {
  const place = join(from, 'node_modules', name).replaceAll('\\', '/');
  if (packages[place] || from === '') return packages[place] && place;
  return findPackage(packages, name, from.slice(0, Math.max(0, from.lastIndexOf('node_modules/') - 1)));
}

function copyFolder(from, to, leftOut) {
  const source = join(root, from);
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const { name } = entry;
    const target = join(to, name);
    if (entry.isDirectory()) {
      if (name !== 'node_modules' && !leftOut.includes(name) && !isOfOtherSystem(from, name))
        copyFolder(join(from, name), target, name === 'Release' ? ['obj', 'obj.target', '.deps'] : []);
    } else if (!UNUSED_FILES.test(name)) {
      mkdirSync(to, { recursive: true });
      // Never a hard link: a compiler would write into what runs.
      copyFileSync(join(source, name), target, constants.COPYFILE_FICLONE);
    }
  }
}

/** The pseudo-terminal library comes with binaries for all. */
function isOfOtherSystem(folder, name) {
  if (folder.endsWith('prebuilds')) return name !== `${process.platform}-${process.arch}`;
  return name === 'third_party' && process.platform !== 'win32';
}
