// npm test: sets everything up, checks the code and runs every test.
import { buildIfChanged, installPackages, run } from './setup.mjs';

installPackages();
run('node', ['scripts/check.mjs']);
await buildIfChanged();
run('npx', ['vitest', 'run', ...process.argv.slice(2)]);
