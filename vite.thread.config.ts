import { defineConfig } from 'vite';

/** The thread for remote files, in one file. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: 'src/class/file_thread/main.ts',
    target: 'node20',
    minify: false,
    rolldownOptions: { output: { format: 'cjs', entryFileNames: 'file_thread.cjs', codeSplitting: false } },
  },
});
