import { join } from 'node:path';
import { noteRun } from './common/builds';
import { keepCompiledCode } from './core/compiled_code';
import { beginTrial } from './core/trial';
import { readStartOptions } from './shell/start_options';

const args = process.argv.slice(2);
const { userData } = readStartOptions(args);
noteRun();
beginTrial(args);
if (userData) keepCompiledCode(join(userData, 'compiled-code'));
// Only now, so that it comes compiled.
void import('./main');
