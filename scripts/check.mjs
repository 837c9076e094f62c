// Format, lint and types of the whole project.

import { writeServiceList } from './service_list.mjs';
import { run } from './setup.mjs';

writeServiceList();
run('npx', ['biome', 'check', '--error-on-warnings', '.']);
// What the other linter can't see: forgotten promises, and which room imports which.
run('npx', ['oxlint', '--type-aware', '--deny-warnings', 'src', 'test', 'bench']);
// What it remembers of the last check spares most of the next one.
run('npx', ['vue-tsc', '--noEmit', '--incremental', '--tsBuildInfoFile', 'node_modules/.cache/types']);
