/**
 * Builds what unit tests start besides themselves: the helper program, its threads, and writers to kill. Gives the
 * machine an id where it has none.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';

const folder = join(import.meta.dirname, '../dist/test');

export default async function buildOtherPrograms(): Promise<void> {
  requireMachineId();
  const options = { outDir: folder, emptyOutDir: false };
  const writers = {
    input: {
      agent_loop: join(import.meta.dirname, 'peers/agent_loop.ts'),
      agent_writer: join(import.meta.dirname, 'peers/agent_writer.ts'),
      command_owner: join(import.meta.dirname, 'peers/command_owner.ts'),
      row_writer: join(import.meta.dirname, 'peers/row_writer.ts'),
    },
  };
  await Promise.all([
    build({ configFile: 'vite.native.config.ts', logLevel: 'warn', build: options }),
    build({
      configFile: 'vite.threads.config.ts',
      logLevel: 'warn',
      build: { ...options, rolldownOptions: writers },
    }),
  ]);
  process.env.VITE_NATIVE_PROGRAM = join(folder, 'native.cjs');
  process.env.VITE_THREADS = folder;
}

/** Tests that play a distribution of Linux within Windows know it by this id, which some containers lack. */
function requireMachineId(): void {
  const file = '/etc/machine-id';
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || existsSync(file)) return;
  writeFileSync(file, `${randomBytes(16).toString('hex')}\n`, { mode: 0o444 });
}
