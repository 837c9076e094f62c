// Runs after every install: mends the pseudo-terminal library, then compiles it where it ships no binary.
// Plain text edits, so that nothing else has to be installed first; a new release of the library fails
// here until somebody has looked at them again.
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, run } from './setup.mjs';

const folder = join(root, 'node_modules', 'node-pty');

const EDITS = [
  {
    // Else every later child holds this terminal's master side: a program in one tab can type into
    // another, and shells outlive a killed main process.
    file: 'src/unix/pty.cc',
    before: `    default:
      if (pty_nonblock(master) == -1) {`,
    after: `    default:
      fcntl(master, F_SETFD, FD_CLOEXEC);
      if (pty_nonblock(master) == -1) {`,
  },
  {
    // A program that doesn't read what was pasted into it kept one processor core busy.
    file: 'lib/unixTerminal.js',
    before: '_this._writeImmediate = setImmediate(function () { return _this._processWriteQueue(); });',
    after: '_this._writeImmediate = setTimeout(function () { return _this._processWriteQueue(); }, 10);',
  },
  {
    file: 'lib/unixTerminal.js',
    before: 'clearImmediate(this._writeImmediate);',
    after: 'clearTimeout(this._writeImmediate);\n        this._writeQueue.length = 0;',
  },
  {
    // What was still to be written went to whatever file got the terminal's number next.
    file: 'lib/unixTerminal.js',
    before: `    _this._socket.on('close', function () {
            if (_this._emittedClose) {`,
    after: `    _this._socket.on('close', function () {
            _this._writeStream.dispose();
            if (_this._emittedClose) {`,
  },
];

let changed = false;
for (const { file, before, after } of EDITS) {
  const path = join(folder, file);
  const text = readFileSync(path, 'utf8');
  if (text.includes(after)) continue;
  if (text.split(before).length !== 2) throw new Error(`node-pty has changed: look at ${file} again`);
  // A new file: package managers may share the old one between projects.
  writeFileSync(
    `${path}.new`,
    text.replace(before, () => after),
  );
  renameSync(`${path}.new`, path);
  changed = true;
}

if (changed || !existsSync(join(folder, 'build'))) {
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  run(npm, ['run', '--silent', 'install'], { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] });
}
