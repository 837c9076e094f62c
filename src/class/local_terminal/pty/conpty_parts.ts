import { LocalError } from '../../../local/local_error';

/**
 * The inner parts of the pseudo-terminal library that an orderly end of a Windows terminal needs. The library
 * has no public functions for this, so each part is checked before the terminal is used.
 */

interface EventSource {
  once(event: string, listener: (argument?: unknown) => void): unknown;
  off(event: string, listener: (argument?: unknown) => void): unknown;
}

interface LibraryTerminal {
  _deferreds: unknown[];
  _agent: {
    _pty: number;
    _ptyNative: { kill(console: number, useDll: boolean): void };
    _inSocket: { destroy(): void };
    _outSocket: EventSource & { readyState: string; readableEnded: boolean; pending?: boolean };
    _conoutSocketWorker: {
      dispose(): void;
      _worker: EventSource & { threadId: number; terminate(): Promise<unknown> };
    };
    exitCode: unknown;
  };
}

export interface ConptyParts {
  /** Drops input and size changes that wait for the first output. */
  dropPendingCalls(): void;
  closeInput(): void;
  /** Closing the console also ends the program. It blocks this process as long as nobody reads the output. */
  closeConsole(): void;
  /** Lets the thread that reads the output go on for one second, and then stops it. */
  drainOutput(): void;
  stopReader(): Promise<unknown>;
  output: EventSource;
  reader: EventSource;
  isOutputOpen(): boolean;
  isOutputEnded(): boolean;
  hasReaderExited(): boolean;
  /** Null until the system has reported the exit. */
  exitCode(): number | null;
}

/** The library's number for a thread that has ended. */
const NO_THREAD = -1;

export function requireConptyParts(terminal: unknown): ConptyParts {
  if (!isLibraryTerminal(terminal)) throw new LocalError('LOCAL_PTY_UNAVAILABLE');
  const { _agent: agent } = terminal;
  const { _pty: id, _ptyNative: native, _inSocket: input, _outSocket: output } = agent;
  const { _conoutSocketWorker: worker } = agent;
  const { _worker: reader } = worker;
  return {
    dropPendingCalls: () => void terminal._deferreds.splice(0),
    closeInput: input.destroy.bind(input),
    closeConsole: native.kill.bind(native, id, true),
    drainOutput: worker.dispose.bind(worker),
    stopReader: reader.terminate.bind(reader),
    output,
    reader,
    // A pipe that hasn't begun to connect also has the state "open".
    isOutputOpen: () => output.readyState === 'open' && !output.pending,
    isOutputEnded: () => output.readableEnded,
    hasReaderExited: () => reader.threadId === NO_THREAD,
    exitCode: () => (isWholeNumber(agent.exitCode) ? agent.exitCode : null),
  };
}

type Form = (value: unknown) => boolean;

const record =
  (members: Record<string, Form>): Form =>
  (value) =>
    typeof value === 'object' &&
    value !== null &&
    Object.entries(members).every(
      ([name, fits]) => name in value && fits((value as Record<string, unknown>)[name]),
    );
const operation: Form = (value) => typeof value === 'function';
const isTrue: Form = (value) => value === true;
const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value);
const events = { once: operation, off: operation };

const LIBRARY_TERMINAL = record({
  _deferreds: Array.isArray,
  _agent: record({
    _useConpty: isTrue,
    _useConptyDll: isTrue,
    _pty: (value) => isWholeNumber(value) && value >= 1,
    _ptyNative: record({ kill: operation }),
    _inSocket: record({ destroy: operation }),
    _outSocket: record({
      ...events,
      readyState: (value) => typeof value === 'string',
      readableEnded: (value) => typeof value === 'boolean',
    }),
    _conoutSocketWorker: record({
      dispose: operation,
      _worker: record({ ...events, threadId: (value) => typeof value === 'number', terminate: operation }),
    }),
    exitCode: () => true,
  }),
});

const isLibraryTerminal = (value: unknown): value is LibraryTerminal => LIBRARY_TERMINAL(value);
