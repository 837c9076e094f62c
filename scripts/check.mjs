// Format, lint and types of the whole project.

import { writeServiceList } from './service_list.mjs';
import { run } from './setup.mjs';

writeServiceList();
run('npx', ['biome', 'check', '--error-on-warnings', '.']);
run('npx', [
  'oxlint',
  '--type-aware',
  '--deny-warnings',
  '-A',
  'all',
  '-D',
  'typescript/no-floating-promises',
  'src',
  'test',
  'bench',
]);
// What it remembers of the last check spares most of the next one.
run('npx', ['vue-tsc', '--noEmit', '--incremental', '--tsBuildInfoFile', 'node_modules/.cache/types']);
