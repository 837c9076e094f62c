import { join } from 'node:path';
import { keepCompiledCode } from './core/compiled_code';
import { readStartOptions } from './shell/start_options';

const { userData } = readStartOptions(process.argv.slice(2));
if (userData) keepCompiledCode(join(userData, 'compiled-code'));
// Only now, so that it comes compiled.
void import('./main');
