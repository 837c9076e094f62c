/** Builds what unit tests start besides themselves: the helper program, its threads, and writers to kill. */
import { join } from 'node:path';
import { build } from 'vite';

const folder = join(import.meta.dirname, '../dist/test');

export default async function buildOtherPrograms(): Promise<void> {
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
