import { defineConfig } from 'vite';

/** The script that runs ahead of the page, as one plain function. */
export default defineConfig({
  publicDir: false,
  build: {
    lib: { entry: 'src/bridge/page.ts', formats: ['iife'], name: 'kvBridge', fileName: () => 'bridge.js' },
    target: 'chrome120',
  },
});
