// npm test: sets everything up, checks the code and runs every test.
import { installPackages, prepare, run, runTool } from './setup.mjs';

// Whoever reads our last line finds the sum there, also when it does not come to the tests.
const sayThatNothingRan = () => console.log('0 passed, 1 failed');
process.on('exit', sayThatNothingRan);
installPackages(['display', 'servers', 'shells', 'smallServers', 'ftp']);
run(process.execPath, ['scripts/check.mjs']);
await prepare();
process.off('exit', sayThatNothingRan);
runTool('vitest', ['run', ...process.argv.slice(2)]);
