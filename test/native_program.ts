/** Builds the helper program for unit tests, which start real processes of it. */
import { join } from 'node:path';
import { build } from 'vite';

const folder = join(import.meta.dirname, '../dist/test');

export default async function buildNativeProgram(): Promise<void> {
  const options = { outDir: folder, emptyOutDir: false };
  await build({ configFile: 'vite.native.config.ts', logLevel: 'warn', build: options });
  process.env.VITE_NATIVE_PROGRAM = join(folder, 'native.cjs');
}
