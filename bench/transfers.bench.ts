// Keys typed in a terminal while transfers store their state, beside the same keys in the same program at rest.
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'vite';
import { PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

const ROUNDS = 4;
const KEYS = 50;

const server = await startSshServer();
const program = await startMeasuredProgram({ env: { NODE_OPTIONS: `--require "${await buildLoad()}"` } });
server.trustIn(program.dataDir);
const { press, timeDrawn } = await openTypedPane(program, server);

const busy: number[] = [];
const quiet: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  for (const times of [busy, quiet]) {
    program.process.kill('SIGUSR2');
    await wait(2000);
    for (let typed = 1; typed <= KEYS; typed++) {
      times.push(await timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x')));
      await wait(50);
    }
    await press('ctrl+u');
  }
}
compareSlowest(
  'typed key beside ten changes a second to 8 MB of transfers',
  busy,
  quiet,
  'at most 10 ms more',
);
await program.stop();
await server.stop();

/** Lies where Node finds the packages that it needs. */
async function buildLoad(): Promise<string> {
  const outDir = join(import.meta.dirname, '../node_modules/.cache/bench');
  const output = { format: 'cjs', entryFileNames: 'transfer_load.cjs' } as const;
  await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: { ssr: join(import.meta.dirname, 'transfer_load.ts'), outDir, rolldownOptions: { output } },
    ssr: { noExternal: ['drizzle-orm'] },
  });
  return join(outDir, 'transfer_load.cjs');
}
