// npm run picture: takes the picture of the program at the head of the README anew.
import { join } from 'node:path';
import { root } from './commands.mjs';
import { prepare } from './setup.mjs';

await prepare();
const { runnerImport } = await import('vite');
await runnerImport(join(root, 'test/picture.ts'), { configFile: false, logLevel: 'error' });
process.exit(0);
