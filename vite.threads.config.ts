import { defineConfig } from 'vite';

/** The threads of the main process, and what runs beside it without its packages. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: true,
    target: 'node20',
    minify: false,
    rolldownOptions: {
      input: {
        agent_text_thread: 'src/class/agent/records/text_thread.ts',
        build_check: 'src/class/app_update/build_check.ts',
        builds: 'src/common/builds.ts',
        build_watcher: 'src/core/build_watcher.ts',
        certificate_thread: 'src/shell/browser/certificate_thread.ts',
        failure_box: 'src/core/failure_box.ts',
        file_thread: 'src/class/server/thread/main.ts',
        hashed_names_thread: 'src/class/trust/hashed_names_thread.ts',
        key_thread: 'src/class/ssh/key_thread.ts',
        page_thread: 'src/class/agent/web/page_thread.ts',
        small_files_thread: 'src/class/transfer/ftp/small_files_thread.ts',
      },
      output: {
        format: 'cjs',
        entryFileNames: '[name].cjs',
        chunkFileNames: '[name]-[hash].cjs',
      },
    },
  },
  ssr: { noExternal: ['drizzle-orm'] },
});
