import { defineConfig } from 'vite';

/** The main process. Native packages and what loads files of its own stay outside the bundle. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: 'src/start.ts',
    target: 'node20',
    minify: false,
    rolldownOptions: {
      output: {
        // Node reads these at once, where it would send for ES modules one by one.
        format: 'cjs',
        // A package too: what Node 20 has compiled at an earlier start can't run `import()`.
        dynamicImportInCjs: false,
        entryFileNames: '[name].cjs',
        // Class names are channel names, and a bundle renames what stands twice.
        keepNames: true,
        // Beside the entry, so that `import.meta.dirname` is the same folder everywhere.
        chunkFileNames: '[name]-[hash].cjs',
      },
    },
  },
  // The start can't wait for the many steps in which Node loads a module of another kind.
  ssr: { noExternal: ['drizzle-orm', 'p-limit', 'yocto-queue', 'ws'] },
});
