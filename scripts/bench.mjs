// npm run bench [name]: measures the program beside something outside, file by file.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './commands.mjs';
import { prepare } from './setup.mjs';

await prepare();
const { runnerImport } = await import('vite');
// A build has packages of its own, and two copies of SQLite in one process tear each other's files apart.
const { module: others } = await runnerImport(join(root, 'test/other_programs.ts'), { configFile: false });
await others.default();
const wanted = process.argv.slice(2);
for (const file of readdirSync(join(root, 'bench')).filter((name) => name.includes('.bench.'))) {
  if (wanted.length > 0 && !wanted.some((name) => file.startsWith(name))) continue;
  console.log(`\n${file}`);
  await runnerImport(join(root, 'bench', file), {
    configFile: false,
    logLevel: 'error',
    oxc: { target: 'node20' },
  });
}
process.exit(0);
