/** Builds what unit tests start besides themselves: the helper program, and its threads. */
import { join } from 'node:path';
import { build } from 'vite';

const folder = join(import.meta.dirname, '../dist/test');

export default async function buildOtherPrograms(): Promise<void> {
  const options = { outDir: folder, emptyOutDir: false };
  const configFiles = ['vite.native.config.ts', 'vite.threads.config.ts'];
  await Promise.all(configFiles.map((configFile) => build({ configFile, logLevel: 'warn', build: options })));
  process.env.VITE_NATIVE_PROGRAM = join(folder, 'native.cjs');
  process.env.VITE_THREADS = folder;
}
