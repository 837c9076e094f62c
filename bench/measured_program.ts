import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { type Program, type ProgramOptions, startProgram } from '../test/e2e/program';

export interface MeasuredProgram extends Program {
  /** Runs a function in the page; it can use nothing of this side but its argument. */
  run<A, R>(work: (argument: A) => R | Promise<R>, argument: A): Promise<R>;
  /** Prints how long the main process has kept everybody waiting at most, from the start of the work to its end. */
  watchMain<R>(name: string, work: () => Promise<R>): Promise<R>;
}

interface Evaluation {
  id: number;
  result: { result: { value: unknown }; exceptionDetails?: { exception?: { description?: string } } };
}

const BETWEEN_MS = 5;

/** What is no request, the main process refuses as soon as it has a turn, and looks at no file for it. */
async function timeAnswer(port: number): Promise<number> {
  const socket = connect(port, '127.0.0.1');
  await once(socket, 'connect');
  const start = performance.now();
  socket.write('\n\r\n\r\n?\r\n\r\n');
  await once(socket, 'data');
  socket.destroy();
  return performance.now() - start;
}

/**
 * The program with a line to its page that costs nothing: the tests' own one watches the network, which
 * makes the page's socket ten times slower.
 */
export async function startMeasuredProgram(options?: ProgramOptions): Promise<MeasuredProgram> {
  const program = await startProgram(options);
  await program.page.context().browser()?.close();
  const targets = await fetch(`http://127.0.0.1:${program.inspectPort}/json/list`);
  const pages = (await targets.json()) as { type: string; url: string; webSocketDebuggerUrl: string }[];
  const page = pages.find(({ type }) => type === 'page');
  if (!page) throw new Error('The program has no page.');
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  await new Promise((opened) => socket.once('open', opened));
  let lastId = 0;
  return {
    ...program,
    run: <A, R>(work: (argument: A) => R | Promise<R>, argument: A) =>
      new Promise<R>((resolve, reject) => {
        lastId += 1;
        const id = lastId;
        const receive = (text: unknown) => {
          const answer = JSON.parse(String(text)) as Evaluation;
          if (answer.id !== id) return;
          socket.off('message', receive);
          const failure = answer.result.exceptionDetails;
          if (failure) reject(new Error(failure.exception?.description));
          else resolve(answer.result.result.value as R);
        };
        socket.on('message', receive);
        const expression = `(${work})(${JSON.stringify(argument)})`;
        const params = { expression, awaitPromise: true, returnByValue: true };
        socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params }));
      }),
    async watchMain(name, work) {
      let longest = 0;
      let isOver = false;
      const watching = (async () => {
        while (!isOver) {
          longest = Math.max(longest, await timeAnswer(Number(new URL(page.url).port)));
          await wait(BETWEEN_MS);
        }
      })();
      const result = await work();
      isOver = true;
      await watching;
      console.log(`the main process stood still for ${longest.toFixed()} ms at most ${name} (goal: 50)`);
      return result;
    },
  };
}
