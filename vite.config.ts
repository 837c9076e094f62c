import vue from '@vitejs/plugin-vue';
import { ElementPlusResolver } from 'unplugin-vue-components/resolvers';
import components from 'unplugin-vue-components/vite';
import { defineConfig } from 'vite';

/** The page. */
export default defineConfig({
  root: 'src/web',
  base: './',
  plugins: [vue(), components({ dirs: [], resolvers: [ElementPlusResolver()], dts: false })],
  build: { outDir: '../../dist/web', emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 2000 },
  server: { port: 3008, strictPort: true },
});
