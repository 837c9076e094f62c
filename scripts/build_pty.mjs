// Runs after every install: puts our own start of a program into the pseudo-terminal library, then
// compiles it where it ships no binary. A new release of the library fails here until somebody has
// looked at it again.
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, run } from './setup.mjs';

const library = join(root, 'node_modules', 'node-pty');
const start = readFileSync(join(root, 'scripts', 'pty_start.h'), 'utf8');
const startCopy = join(library, 'src', 'unix', 'pty_start.h');
const source = join(library, 'src', 'unix', 'pty.cc');

/** What the library does on Linux from here to there, it does through `pty_start` instead. */
const FROM = '  sigset_t newmask, oldmask;\n';
const TO = '#endif\n\n  Napi::Object obj = ';
const CALL = `  (void)uid, (void)gid;
  int error = pty_start(argv, env, cwd_.c_str(), term, &winp, &master, &pid);
  if (error != 0) throw Napi::Error::New(napiEnv, strerror(error));
  if (pty_nonblock(master) == -1) throw Napi::Error::New(napiEnv, strerror(errno));
`;

if (!existsSync(startCopy) || readFileSync(startCopy, 'utf8') !== start) {
  const text = readFileSync(source, 'utf8');
  if (!text.includes(CALL)) {
    const [from, to] = [text.indexOf(FROM), text.indexOf(TO)];
    if (from < 0 || to < from) throw new Error('node-pty has changed: look at its pty.cc again');
    const changed = text.slice(0, from) + CALL + text.slice(to);
    replaceFile(source, changed.replace('#include <pty.h>\n', '#include <pty.h>\n#include "pty_start.h"\n'));
  }
  replaceFile(startCopy, start);
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  run(npm, ['run', '--silent', 'install'], { cwd: library, stdio: ['ignore', 'ignore', 'inherit'] });
}

/** A new file, since package managers may share the old one between projects. */
function replaceFile(path, text) {
  writeFileSync(`${path}.new`, text);
  renameSync(`${path}.new`, path);
}
