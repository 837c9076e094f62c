// Format, lint and types of the whole project.

import { spawnSync } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, runTool, toolCommand } from './commands.mjs';
import { findSubjectlessComments } from './comment_openings.mjs';
import { writeServiceList } from './service_list.mjs';
import { installFirstPackages } from './setup.mjs';

await installFirstPackages();
writeServiceList();
await runTool('biome', ['check', '--error-on-warnings', '.']);
// What the other linter can't see: forgotten promises, and which room imports which.
await runTool('oxlint', ['--type-aware', '--deny-warnings', 'src', 'test', 'bench']);
const subjectless = findSubjectlessComments(['src', 'test', 'bench', 'scripts']);
if (subjectless.length > 0) {
  console.error(`${subjectless.join('\n')}\nThese comments don't say what they speak of. Begin with that.`);
  process.exit(1);
}
// What it remembers of the last check spares most of the next one. But files that are checked in another order
// now and then make it misread a store's type, so only a check of everything may fail.
const memory = join(root, 'node_modules/.cache/types');
const types = toolCommand('vue-tsc');
const checkTypes = ['--noEmit', '--incremental', '--tsBuildInfoFile', memory];
const remembered = existsSync(memory)
  ? spawnSync(types.command, checkTypes, { cwd: root, stdio: 'ignore', ...types.options }).status
  : null;
if (remembered !== 0) {
  rmSync(memory, { force: true });
  await runTool('vue-tsc', checkTypes);
}
