// npm run dev: the program with its page from the development server, which reloads it as you edit.
// npm run dev -- --cloud: with a small cloud service beside it, to try sign-in and sync on one machine.
import { join } from 'node:path';
import { installPackages, root, run, startProgram } from './setup.mjs';

installPackages();
// In a process of its own, since it builds for production.
run(process.execPath, ['scripts/build.mjs']);
const { createServer, runnerImport } = await import('vite');
const server = await createServer({ configFile: join(root, 'vite.config.ts') });
await server.listen();
const args = process.argv.slice(2);
const env = { ...process.env };
// What is tried here must not touch the hosts and settings that the person works with.
const folder = `--data-dir=${join(root, 'dist', 'dev-data')}`;
if (args.includes('--cloud')) {
  const { module } = await runnerImport(join(root, 'test', 'peers', 'cloud_service.ts'));
  env.KV_TERM_CLOUD = await new module.CloudService().listen();
  console.log(
    `Cloud service: ${env.KV_TERM_CLOUD}. Sign in with: bin/kv-term ${folder} 'kv://login?code=YOUR_NAME'`,
  );
}
startProgram(['--development', folder, ...args], env);
