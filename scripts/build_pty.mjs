// Runs after every install, in place of the pseudo-terminal library's own script. A new release of the
// library fails here until somebody has looked at it again.
import { chmodSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, runNpm } from './commands.mjs';

const library = join(root, 'node_modules', 'node-pty');
const start = readFileSync(join(root, 'scripts', 'pty_start.h'), 'utf8');
const startCopy = join(library, 'src', 'unix', 'pty_start.h');
const source = join(library, 'src', 'unix', 'pty.cc');
const binary = join(library, 'build', 'Release', 'pty.node');

/** What the library does on Linux from here to there, it does through `pty_start` instead. */
const FROM = '  sigset_t newmask, oldmask;\n';
const TO = '#endif\n\n  Napi::Object obj = ';
const CALL = `  (void)uid, (void)gid;
  int error = pty_start(argv, env, cwd_.c_str(), term, &winp, &master, &pid);
  if (error != 0) throw Napi::Error::New(napiEnv, strerror(error));
  if (pty_nonblock(master) == -1) throw Napi::Error::New(napiEnv, strerror(errno));
`;

// Windows and macOS run the binaries that the library ships, Linux gets none.
if (process.platform === 'linux') await compileWithOwnStart();
if (process.platform === 'darwin') {
  // It comes without the right to be run, and no terminal would start.
  chmodSync(join(library, 'prebuilds', `darwin-${process.arch}`, 'spawn-helper'), 0o755);
}

async function compileWithOwnStart() {
  if (existsSync(binary) && existsSync(startCopy) && readFileSync(startCopy, 'utf8') === start) return;
  const text = readFileSync(source, 'utf8');
  if (!text.includes(CALL)) {
    const [from, to] = [text.indexOf(FROM), text.indexOf(TO)];
    if (from < 0 || to < from) throw new Error('node-pty has changed: look at its pty.cc again');
    const changed = text.slice(0, from) + CALL + text.slice(to);
    replaceFile(source, changed.replace('#include <pty.h>\n', '#include <pty.h>\n#include "pty_start.h"\n'));
  }
  replaceFile(startCopy, start);
  const options = { cwd: library, stdio: ['ignore', 'ignore', 'inherit'] };
  if ((await runNpm(['run', '--silent', 'install'], options)) === 0) return;
  console.error(
    'The terminal library could not be compiled; the lines above say why. It needs python3, make and a C++ compiler.',
  );
  process.exit(1);
}

/** A new file, since package managers may share the old one between projects. */
function replaceFile(path, text) {
  writeFileSync(`${path}.new`, text);
  renameSync(`${path}.new`, path);
}
