// npm test: sets everything up, checks the code and runs every test.
import { installPackages, prepare, run } from './setup.mjs';

installPackages(['display', 'servers']);
run('node', ['scripts/check.mjs']);
await prepare();
run('npx', ['vitest', 'run', ...process.argv.slice(2)]);
