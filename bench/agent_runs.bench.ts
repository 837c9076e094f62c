// The agent does twenty steps on a server, beside a bare script that sends its models the same requests and runs the
// same commands with OpenSSH's own client; and the keys typed in a terminal meanwhile, beside the same keys at rest.
import { execFile } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { saveAgentWork } from '../test/e2e/agent_work';
import { improvise, ModelService } from '../test/peers/model_service';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';
import { uncachedTokens } from './uncached_tokens';

const ROUNDS = 5;
const TURNS = 20;
/** Says as much as a usual command does. */
const COMMAND = 'ls -l /usr/bin | head -n 50';

const server = await startSshServer();
const model = new ModelService();
const baseUrl = `http://127.0.0.1:${await model.listen()}`;
const program = await startMeasuredProgram();
server.trustIn(program.dataDir);
const host = accessByKey(server);
await program.run(saveAgentWork, { baseUrl, host });

/** From the person's click to the answer. */
async function agent(): Promise<number> {
  const args = { command: COMMAND, missingCapability: 'bench' };
  const step = { text: 'Next.', toolCalls: [{ name: 'terminal_exec', arguments: args }] };
  // Emptied so that afterwards the list holds this run's questions alone, which script() then
  // repeats.
  model.questions.length = 0;
  // One answer for the plan, twenty that each ask for the command, and one that ends the run: 22
  // in all.
  model.script.push(improvise, ...Array(TURNS).fill(step), { text: 'Done.' });
  return program.run(async () => {
    const start = performance.now();
    // Listening starts before the run does, so that even a run that ends at once is noticed. A
    // failed or cancelled run resolves too, and is turned into an error below instead of a wait
    // without end.
    const ended = new Promise<string>((resolve) => {
      const stopListening = window.agent_callbacks.on(({ type }) => {
        if (!/^run_(completed|failed|cancelled)$/.test(type)) return;
        stopListening();
        resolve(type);
      });
    });
    const requestedRefs = [{ kind: 'terminal' as const, connectionId: 'web' }];
    const started = await window.agent.start({ message: 'bench', requestedRefs });
    if (!started.ok || (await ended) !== 'run_completed') throw new Error('The run has failed.');
    return performance.now() - start;
  }, null);
}

const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
/**
 * With "-F none" the client reads no configuration file, so the settings of the person who runs
 * the bench do not change the result.
 */
const ssh = [
  ...['-F', 'none', '-i', server.privateKeyFile, '-p', String(server.port)],
  ...options.flatMap((one) => ['-o', one]),
  `${server.user}@${server.host}`,
];

/** Repeats what the agent has just asked. */
async function script(): Promise<number> {
  // The requests are copied and turned into text before the clock starts, so only sending them is
  // timed. There must have been a run of agent() before, or there is nothing to repeat.
  const asked = model.questions.map(({ path, body }) => ({ path, body: JSON.stringify(body) }));
  model.script.push(...Array(asked.length).fill({ text: 'Next.' }));
  const start = performance.now();
  for (const [at, { path, body }] of asked.entries()) {
    // The body is read to its end, since the next step may begin only when the answer is complete.
    // With 22 requests, those at index 1 to 20 are followed by the command.
    await (await fetch(baseUrl + path, { method: 'POST', body })).text();
    // The first answer is the plan, and the last one the end.
    if (at > 0 && at <= TURNS) await promisify(execFile)('ssh', [...ssh, COMMAND]);
  }
  return performance.now() - start;
}

/** A key's way to a shell on the server and back, over and over while the other work goes on. */
const typeDuring = async (work: () => Promise<unknown>): Promise<number[]> => {
  // Not awaited here, so the keys go on beside the work. The loop looks at the flag between keys;
  // once it is cleared, the key on its way is still finished and the times come back.
  const typing = program.run(async () => {
    const page = window as unknown as TypingPage;
    page.isTyping = true;
    const times: number[] = [];
    while (page.isTyping) {
      times.push(await page.typeKey());
      await new Promise((done) => setTimeout(done, 10));
    }
    return times;
  }, null);
  await work();
  await program.run(() => {
    (window as unknown as TypingPage).isTyping = false;
  }, null);
  return typing;
};

interface TypingPage {
  isTyping: boolean;
  typeKey(): Promise<number>;
}

// Opens the terminal in the page and leaves typeKey on the window, where typeDuring finds it in
// later calls. It has to be done before the first of them.
await program.run(
  async ({ access, prompt }) => {
    let text = '';
    let wanted = prompt;
    let found = () => {};
    window.ssh_callbacks.on((event) => {
      if (event.type !== 'data') return;
      text += event.message;
      void window.ssh.acknowledgeOutput(event.termId, event.message.length);
      if (text.includes(wanted)) found();
    });
    // Notices only output that arrives after the call, so it must be called before whatever brings
    // the text.
    const shown = () =>
      new Promise<void>((resolve) => {
        found = resolve;
      });
    // The prompt may arrive before the connection call returns, so the wait is set up first.
    const ready = shown();
    const session = await window.ssh.connection(access);
    if (!session.ok) throw new Error(session.error);
    await ready;
    wanted = 'x';
    const typeKey = async () => {
      // Without this the echo of an earlier key would satisfy the search at the next piece of
      // output.
      text = '';
      const echo = shown();
      const start = performance.now();
      void window.ssh.input(session.data, 'x');
      await echo;
      return performance.now() - start;
    };
    Object.assign(window, { typeKey });
  },
  { access: host, prompt: PROMPT },
);

await program.run(() => window.settings.setAgentPermissionMode('full_access'), null);
// Its time is dropped, so the costs of a first run stay out of the comparison. Its questions are
// what the next line counts.
await agent();
console.log(`${TURNS} steps: ${uncachedTokens(model.questions)} uncached tokens (goal: 60000)`);
const ours: number[] = [];
const theirs: number[] = [];
const busy: number[] = [];
const quiet: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  ours.push(await agent());
  // Must come straight after a run of the agent, because it repeats the questions which that run
  // left in the model.
  theirs.push(await script());
  busy.push(...(await typeDuring(agent)));
  // The waiting does nothing for two seconds, so these keys have the terminal to themselves.
  quiet.push(...(await typeDuring(() => wait(2000))));
}
compare(`${TURNS} steps with a command each, to a bare script with ssh`, ours, theirs, 1);
const slowest = (times: number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(0.95 * times.length)] ?? Number.NaN;
console.log(
  `typed key meanwhile, 95th percentile: ${slowest(busy).toFixed(1)} ms to ${slowest(quiet).toFixed(1)} ms at rest (goal: at most 5 ms more)`,
);
await program.stop();
await server.stop();
model.close();
