// npm test: sets everything up, checks the code and runs every test.
import { spawn } from 'node:child_process';
import { installPackages, prepare, root, run, runTool, toolCommand } from './setup.mjs';

// Whoever reads our last line finds the sum there, also when it does not come to the tests.
const sayThatNothingRan = () => console.log('0 passed, 1 failed');
process.on('exit', sayThatNothingRan);
installPackages(['display', 'servers', 'shells', 'smallServers', 'ftp']);
run(process.execPath, ['scripts/check.mjs']);
await prepare();
process.off('exit', sayThatNothingRan);
const wanted = process.argv.slice(2);
if (wanted.length > 0) runTool('vitest', ['run', ...wanted]);
else await runAll();

/** Both kinds wait more than they compute, each for other things: side by side they take two thirds of the time. */
async function runAll() {
  const sums = await Promise.all([runProject('unit'), runProject('e2e')]);
  const [passed, failed] = [0, 1].map((at) => sums.reduce((sum, counts) => sum + counts[at], 0));
  console.log(`${passed} passed, ${failed} failed`);
  process.exitCode = failed > 0 ? 1 : 0;
}

/** Shows all it says but its sum, and gives that. */
function runProject(name) {
  const { command, options } = toolCommand('vitest');
  const tests = spawn(command, ['run', '--project', name], {
    ...options,
    cwd: root,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let last = '';
  let sum = null;
  tests.stdout.setEncoding('utf8').on('data', (text) => {
    const lines = (last + text).split('\n');
    last = lines.pop();
    for (const line of lines) {
      sum = /^(\d+) passed, (\d+) failed$/.exec(line) ?? sum;
      if (!sum) console.log(line);
    }
  });
  return new Promise((resolve) => {
    tests.on('close', (status) => {
      const counts = sum ? [Number(sum[1]), Number(sum[2])] : [0, 1];
      // Whatever else ended it badly counts, too.
      resolve(status !== 0 && counts[1] === 0 ? [counts[0], 1] : counts);
    });
  });
}
