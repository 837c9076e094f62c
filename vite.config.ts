import vue from '@vitejs/plugin-vue';
import { ElementPlusResolver } from 'unplugin-vue-components/resolvers';
import components from 'unplugin-vue-components/vite';
import { defineConfig } from 'vite';

/** The page. */
export default defineConfig({
  root: 'src/web',
  base: './',
  plugins: [vue(), components({ dirs: [], resolvers: [ElementPlusResolver()], dts: false })],
  // What the texts don't use of their library stays out of the bundle.
  define: {
    __VUE_I18N_FULL_INSTALL__: false,
    __VUE_I18N_LEGACY_API__: false,
    __INTLIFY_PROD_DEVTOOLS__: false,
  },
  // What every start needs comes in two files, since each takes its time through the shell. None of it may
  // wait at its top level for a part that is fetched later: that part would wait for this file in turn.
  build: {
    target: 'chrome120',
    chunkSizeWarningLimit: 2000,
    cssCodeSplit: false,
    rolldownOptions: { output: { codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] } } },
  },
  server: { port: 3008, strictPort: true },
});
