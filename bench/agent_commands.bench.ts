// A command that the agent runs on this machine, from the model's call to its result, beside the same one started by
// Node alone.
import { execFile } from 'node:child_process';
import { tmpdir } from 'node:os';
import { promisify } from 'node:util';
import { prepareNativeCommand } from '../src/class/agent/machine/commands/command';
import { nativeHelper } from '../src/class/process/native_helper';
import { nativeCall } from '../test/peers/native_call';
import { compare } from './report';

const ROUNDS = 100;

const { signal } = new AbortController();
const request = { command: 'true', cwd: '.', missingCapability: 'bench' };

async function agent(): Promise<number> {
  const start = performance.now();
  const command = await prepareNativeCommand(nativeCall(tmpdir()), request);
  const { ok } = await command.execute(signal);
  if (!ok) throw new Error('The command has failed.');
  return performance.now() - start;
}

async function node(): Promise<number> {
  const start = performance.now();
  await promisify(execFile)('sh', ['-c', 'true']);
  return performance.now() - start;
}

// As while a session is open.
const letGo = nativeHelper.keepReady();
await agent();
const times = { agent: [] as number[], node: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  times.agent.push(await agent());
  times.node.push(await node());
}
letGo();
compare('`true` by the agent, to `sh -c true`', times.agent, times.node, 'at most 15 ms more');
