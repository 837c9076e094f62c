// npm start: brings everything up to date, then starts the program as an installed one starts.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { prepare, root } from './setup.mjs';

await prepare();
const program = spawn(join(root, 'bin', 'kv-term'), process.argv.slice(2), { stdio: 'inherit' });
program.on('exit', (status) => process.exit(status ?? 1));
// The program ends in its own time, with everything saved. A terminal's Ctrl+C reaches it by itself.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => program.kill());
