import { availableParallelism } from 'node:os';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { PATIENCE_MS } from './test/patience.ts';

export default defineConfig({
  plugins: [vue()],
  // The same in one file: as a package it has a thousand, which each test file would read anew.
  resolve: { alias: [{ find: /^element-plus$/, replacement: 'element-plus/dist/index.full.mjs' }] },
  test: {
    // The program speaks Chinese where the system names no language, and tools that look for its titles need a locale
    // that can spell them.
    env: { LANG: 'C.UTF-8', LC_ALL: '', LC_MESSAGES: '' },
    reporters: ['default', './test/sum_reporter.ts'],
    // Node can't load the style sheets that these modules import.
    server: { deps: { inline: [/element-plus\/es\/.*\/style\//] } },
    expect: { poll: { timeout: PATIENCE_MS } },
    // Only for what hangs: each wait within a test has a shorter one, and tells what was waited for.
    testTimeout: 3 * PATIENCE_MS,
    hookTimeout: 3 * PATIENCE_MS,
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts'],
          globalSetup: ['test/own_folder.ts', 'test/other_programs.ts'],
          // Half of their time they wait for other programs.
          maxWorkers: Math.ceil(availableParallelism() * 1.5),
        },
      },
      {
        extends: true,
        // Each file starts programs of its own, on a display of its own.
        test: {
          name: 'e2e',
          sequence: { groupOrder: 1 },
          include: ['test/e2e/**/*.test.ts'],
          globalSetup: ['test/own_folder.ts', 'test/shared_gallery.ts'],
          // Each keeps a little less than one core busy.
          maxWorkers: availableParallelism(),
        },
      },
    ],
  },
});
