import { type ChildProcessWithoutNullStreams, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll } from 'vitest';

export interface GuestRun {
  input: Record<string, unknown>;
  home?: string;
  /** The account that the program runs as; root, if it is 0. */
  userId?: number;
  /** Something happens right before one of its steps. */
  meanwhile?: { steps: string[]; nth: number; python: string };
}

/** For the tests of a file: gives what a program emits; null when it was killed. */
export function guestPrograms(): (script: string, run: GuestRun) => unknown {
  let folder = '';
  let python: ChildProcessWithoutNullStreams;
  const pipe = (name: string) => join(folder, name);
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'kv-guest-programs-'));
    const pipes = ['requests', 'answers'].map(pipe);
    execFileSync('mkfifo', pipes);
    const program = join(import.meta.dirname, 'guest_program.py');
    python = spawn('/usr/bin/python3', ['-I', program, ...pipes]);
    // Nobody would answer if it had not started.
    await once(python.stdout, 'data');
  });
  afterAll(() => {
    python.kill();
    rmSync(folder, { recursive: true });
  });

  return (script, { input, home = '/', userId = process.getuid?.(), meanwhile }) => {
    const { python: step, ...when } = meanwhile ?? {};
    const request = { script, input, home, userId, meanwhile: step, ...when };
    writeFileSync(pipe('requests'), JSON.stringify(request));
    const { said, status } = JSON.parse(readFileSync(pipe('answers'), 'utf8'));
    if (status < 0) return null;
    if (status > 0) throw new Error(said);
    return JSON.parse(said);
  };
}
