import { defineConfig } from 'vite';

/** The helper program, in one file: a process of it must stand within a tenth of a second. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: 'src/native/main.ts',
    target: 'node20',
    minify: false,
    rolldownOptions: { output: { format: 'cjs', entryFileNames: 'native.cjs', codeSplitting: false } },
  },
});
