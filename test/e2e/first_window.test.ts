/*
 * Starts one program for the file and checks that a service called from its page answers with ok
 * true.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Program, startProgram } from './program';

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program.stop());

test('the page calls a service and gets its answer', async () => {
  const answer = await program.page.evaluate(() => window.settings.get());
  expect(answer).toMatchObject({ ok: true });
});
