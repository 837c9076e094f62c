// npm test: sets everything up, checks the code and runs every test.
import { start, toolCommand } from './commands.mjs';
import { installPackages, prepare } from './setup.mjs';

// Whoever reads our last line finds the sum there, also when it does not come to the tests.
const sayThatNothingCounts = () => console.log('0 passed, 1 failed');
process.on('exit', sayThatNothingCounts);
await installPackages(['display', 'servers', 'shells', 'smallServers', 'ftp', 'memorySticks']);
// Types take one core for a minute, so the tests don't wait for them.
console.log('Checking the code beside the tests …');
const check = start(process.execPath, ['scripts/check.mjs'], { stdio: 'pipe' });
await prepare();
const { command, options } = toolCommand('vitest');
const tests = await start(command, ['run', ...process.argv.slice(2)], { stdio: 'inherit', ...options });
const { status, said } = await check;
if (status === 0) {
  process.off('exit', sayThatNothingCounts);
  process.exit(tests.status);
}
console.error(`${said}\nThe check of the code has failed.`);
process.exitCode = 1;
