// npm run dev: the program with its page from the development server, which reloads it as you edit. A change of what
// runs outside the page starts the program anew.
// npm run dev -- --cloud: with a small cloud service beside it, to try sign-in and sync on one machine.
// npm run dev -- --models: with an AI service beside it that calls whatever tool it is told to, for the agent.
import { watch } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { openProgram, root, run, start } from './commands.mjs';
import { installPackages } from './setup.mjs';

/** An editor writes several files at once. */
const CHANGES_END_MS = 300;

await installPackages();
// In a process of its own, since it builds for production.
const BUILD = [process.execPath, ['scripts/build.mjs']];
await run(...BUILD);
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
if (args.includes('--models')) {
  const { module } = await runnerImport(join(root, 'test', 'peers', 'model_service.ts'));
  // Always the same, so that a saved provider reaches it the next time too.
  const port = await new module.ModelService().listen(4190);
  console.log(
    `AI service: http://127.0.0.1:${port}. Give this address and any key to a provider of any vendor.`,
  );
}

let program;
let startsAgain = false;
function open() {
  program = openProgram(['--development', folder, ...args], env);
  program.on('exit', (status) => {
    if (!startsAgain) process.exit(status ?? 1);
    startsAgain = false;
    open();
  });
}
open();

/** One after the other; a mistake leaves the program as it is. */
let building = Promise.resolve();
let isNoted = false;
watch(join(root, 'src'), { recursive: true }, (_, name) => {
  if (isNoted || !name || /^web\b|\.test\.ts$|\.generated\.ts$/.test(name)) return;
  isNoted = true;
  building = building.then(async () => {
    await pause(CHANGES_END_MS);
    isNoted = false;
    const { status } = await start(...BUILD, { stdio: 'inherit' });
    if (status !== 0) return;
    startsAgain = true;
    program.kill();
  });
});
