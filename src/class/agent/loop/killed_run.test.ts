/*
 * Runs the agent loop as a process of its own, kills it after a random amount of output, and
 * starts it again on the same data folder until a last start may finish. The model it talks to
 * lives in the test process, so its command counter and its list of refused commands outlast every
 * kill. Afterwards the file of effects and the database must agree with what the model was told.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelQuestion, ModelService, type ScriptedAnswer } from '../../../../test/peers/model_service';
import { removeFolder } from '../../../../test/remove_folder';
import { readColumn } from '../../secrets/cipher';

const PROGRAMS = 4;
const KILLS_EACH = 6;
const MOST_STEPS = 60;

const service = new ModelService();
let baseUrl: string;
beforeAll(async () => {
  baseUrl = `http://127.0.0.1:${await service.listen()}`;
  service.script.push(answer);
});
afterAll(() => service.close());

/** Counts the commands, so that the model never asks for the same one twice. */
let commands = 0;
/** The commands that were not carried out, as the program has told the model. */
const toldNotDone = new Set<string>();
function answer({ body }: ModelQuestion): ScriptedAnswer {
  // Queues itself again first, so that even the 400 below leaves an answer for the next question.
  service.script.push(answer);
  const items = body.input as { type?: string; call_id?: string; arguments?: string; output?: string }[];
  const idsOf = (type: string) => items.filter((item) => item.type === type).map((item) => item.call_id);
  // Like every provider, this one refuses a call without an answer.
  if (idsOf('function_call').join() !== idsOf('function_call_output').join())
    return { status: 400, body: { error: { message: 'a call without an answer' } } };
  // The check of effects at the end rests on this wording in the outputs: a call whose output
  // contains it must have had no effect.
  const refused = items.filter(({ output }) => output?.includes('未执行')).map((item) => item.call_id);
  for (const { call_id, arguments: written } of items)
    if (written && refused.includes(call_id)) toldNotDone.add(String(JSON.parse(written).command));
  if (items.length > 9) return { text: 'done' };
  const names =
    [
      ['change', 'look'],
      ['look', 'look', 'look'],
      ['look', 'change', 'change'],
    ][commands % 3] ?? [];
  return {
    toolCalls: names.map((name) => {
      commands += 1;
      return { name, arguments: { command: commands } };
    }),
  };
}

/** Runs the program in a process of its own, and gives the signal that has ended it. */
async function runProgram(userData: string, steps: number): Promise<NodeJS.Signals | null> {
  const env = { ...process.env, USER_DATA: userData, MODEL: baseUrl, ...(steps ? {} : { FINISH: '1' }) };
  const program = spawn(process.execPath, [join(import.meta.env.VITE_THREADS, 'agent_loop.cjs')], { env });
  // Listens before anything is awaited. `close` comes after the output streams have ended, so
  // `failure` is complete by then.
  const ended = new Promise((done) => program.once('close', done));
  let failure = '';
  program.stderr.on('data', (text) => {
    failure += text;
  });
  let left = steps;
  program.stdout.on('data', (said) => {
    // Every byte of output counts as one step, so a chunk of several can take `left` below 0.
    left -= said.length;
    if (steps && left <= 0) program.kill('SIGKILL');
  });
  await ended;
  expect(failure).toBe('');
  return program.signalCode;
}

test('killed at any moment, the program carries no command out twice, and goes on or says why it cannot', async () => {
  const ends = new Set<string>();
  const kills = Array.from({ length: PROGRAMS }, async () => {
    const userData = mkdtempSync(join(tmpdir(), 'kv-killed-run-'));
    mkdirSync(join(userData, 'db'));
    // Each round finds what the killed one before it left. Expecting SIGKILL also proves that the
    // program hadn't ended by itself.
    for (let kill = 0; kill < KILLS_EACH; kill++)
      expect(await runProgram(userData, 1 + Math.floor(Math.random() * MOST_STEPS))).toBe('SIGKILL');
    expect(await runProgram(userData, 0)).toBeNull();

    const effects = readFileSync(join(userData, 'effects'), 'utf8').trim().split('\n');
    expect(new Set(effects).size).toBe(effects.length);
    // The programs share one counter, so a number in `toldNotDone` can't mean another program's
    // command.
    expect(effects.filter((command) => toldNotDone.has(command))).toEqual([]);
    const database = new Sqlite(join(userData, 'db/agent.db'));
    for (const run of database.prepare('SELECT status, error FROM agent_runs').all() as Record<
      string,
      string
    >[])
      ends.add(`${run.status} ${readColumn(run.error ?? '')}`);
    const isOpen = "status IN ('running', 'pending', 'waiting_approval')";
    expect(database.prepare(`SELECT * FROM agent_tool_calls WHERE ${isOpen}`).all()).toEqual([]);
    database.close();
    removeFolder(userData);
  });
  await Promise.all(kills);
  // A run without an error leaves a space at the end. The two failures allowed say that a call was
  // under way with an unknown result, or that the run was unfinished at exit.
  const possible =
    /^completed $|^failed (程序退出时 .* 仍在执行，结果未知，因此不会自动重做|应用退出时运行尚未完成)$/;
  expect([...ends].filter((end) => !possible.test(end))).toEqual([]);
  // Without this, the test would pass even if every run failed.
  expect(ends).toContain('completed ');
});
