// npm run dev: the program with its page from the development server, which reloads it as you edit.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { installPackages, root, run } from './setup.mjs';

installPackages();
// In a process of its own, since it builds for production.
run(process.execPath, ['scripts/build.mjs']);
const { createServer } = await import('vite');
const server = await createServer({ configFile: join(root, 'vite.config.ts') });
await server.listen();
const program = spawn(join(root, 'bin', 'kv-term'), ['--development', ...process.argv.slice(2)], {
  stdio: 'inherit',
});
program.on('exit', (status) => process.exit(status ?? 1));
