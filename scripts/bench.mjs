// npm run bench [name]: measures the program beside something outside, file by file.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './commands.mjs';
import { prepare } from './setup.mjs';

await prepare();
const { runnerImport } = await import('vite');
const [, build = ''] = readFileSync(join(root, 'dist/current'), 'utf8').split('\n');
process.env.VITE_THREADS = join(root, 'dist', build, 'main');
process.env.VITE_NATIVE_PROGRAM = join(process.env.VITE_THREADS, 'native.cjs');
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
