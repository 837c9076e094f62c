import { WebSocket } from 'ws';
import { type Program, type ProgramOptions, startProgram } from '../test/e2e/program';

export interface MeasuredProgram extends Program {
  /** Runs a function in the page; it can use nothing of this side but its argument. */
  run<A, R>(work: (argument: A) => R | Promise<R>, argument: A): Promise<R>;
}

interface Evaluation {
  id: number;
  result: { result: { value: unknown }; exceptionDetails?: { exception?: { description?: string } } };
}

/**
 * The program with a line to its page that costs nothing: the tests' own one watches the network, which
 * makes the page's socket ten times slower.
 */
export async function startMeasuredProgram(options?: ProgramOptions): Promise<MeasuredProgram> {
  const program = await startProgram(options);
  await program.page.context().browser()?.close();
  const targets = await fetch(`http://127.0.0.1:${program.inspectPort}/json/list`);
  const pages = (await targets.json()) as { type: string; webSocketDebuggerUrl: string }[];
  const address = pages.find(({ type }) => type === 'page')?.webSocketDebuggerUrl;
  if (!address) throw new Error('The program has no page.');
  const socket = new WebSocket(address);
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
  };
}
