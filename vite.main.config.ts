import { defineConfig } from 'vite';

/** The main process. Native packages and what loads files of its own stay outside the bundle. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: 'src/main.ts',
    outDir: 'dist/main',
    emptyOutDir: false,
    target: 'node20',
    minify: false,
    // Class names are channel names, and a bundle renames what stands twice.
    rolldownOptions: { output: { keepNames: true } },
  },
  ssr: { noExternal: ['drizzle-orm'] },
});
