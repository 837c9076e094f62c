// npm start: brings everything up to date, then starts the program as an installed one starts.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildIfChanged, installPackages, root } from './setup.mjs';

installPackages();
await buildIfChanged();
const program = spawn(join(root, 'bin', 'kv-term'), process.argv.slice(2), { stdio: 'inherit' });
program.on('exit', (status) => process.exit(status ?? 1));
