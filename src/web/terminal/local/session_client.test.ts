import { beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../../test/peers/until';
import type { LocalTerminalEvent, LocalTerminalEventDetail } from '../../../types/local_terminal';
import { inputPackets } from './input_packets';
import { LocalTerminalSessionClient } from './session_client';

const done = { ok: true, data: null };
const localTerminal = {
  start: vi.fn(),
  input: vi.fn(async () => done),
  resize: vi.fn(),
  acknowledgeOutput: vi.fn(async () => done),
  disconnect: vi.fn(),
};
/** Sends an event to the client under test. */
let emit: (event: LocalTerminalEvent) => void;
// `emit` has a value only once the code under test has registered its listener, so no event can be
// sent before that. It isn't reset between tests.
vi.stubGlobal('window', {
  localTerminal,
  local_terminal_callbacks: {
    on: (listener: typeof emit) => {
      emit = listener;
      return () => {
        emit = () => {};
      };
    },
  },
});

const size = { rows: 24, cols: 80 };
const exit = { type: 'exit', exitCode: 3, signal: null, endedAt: 1, outputComplete: true } as const;
let sequence: number;
/** One function for each piece of output, which completes its drawing. */
let drawn: (() => void)[];
let client: LocalTerminalSessionClient;

beforeEach(() => {
  // Forgets the recorded calls but keeps the implementations, so input and acknowledgements still
  // get `done`.
  vi.clearAllMocks();
  sequence = 0;
  drawn = [];
  client = new LocalTerminalSessionClient(() => new Promise((taken) => drawn.push(taken)));
});

/** The page learns of a new shell by its events, which may come ahead of the answer. */
function start(answer: unknown = new Promise(() => {})) {
  // By default the answer never comes, which leaves the client with nothing but events to go by.
  // The mock must be set before the client starts, as the request id is read from its call right
  // afterwards.
  localTerminal.start.mockReturnValueOnce(Promise.resolve(answer));
  const started = client.start('bash', size);
  const { requestId } = localTerminal.start.mock.lastCall?.[0] ?? {};
  const tell = (detail: LocalTerminalEventDetail) => {
    sequence += 1;
    emit({ ...detail, requestId, sessionId: 's', deviceId: 'd', sequence, timestamp: 0 });
  };
  return { started, tell };
}

test('a shell takes input as soon as it runs, and its end shows after its last output', async () => {
  const { tell } = start();
  tell({ type: 'status', state: 'running' });
  expect(await client.input('ls\r')).toBe(true);
  expect(localTerminal.input).toHaveBeenCalledExactlyOnceWith({ sessionId: 's', data: 'ls\r' });
  tell({ type: 'data', data: 'last words' });
  tell({ ...exit, state: 'exited' });
  expect(await client.input('more')).toBe(false);
  // The exit has arrived and input is refused already, but the status waits for the output that
  // isn't drawn yet.
  expect(client.state.status).toBe('running');
  expect(localTerminal.acknowledgeOutput).not.toHaveBeenCalled();
  drawn[0]?.();
  await until(() => expect(client.state).toMatchObject({ status: 'exited', exitCode: 3 }));
  // The status event had number 1, the output 2 and the exit 3; what is acknowledged is the
  // output.
  expect(localTerminal.acknowledgeOutput).toHaveBeenCalledExactlyOnceWith({ sessionId: 's', sequence: 2 });
});

test('a shell hears of a size that it has not', async () => {
  const { tell } = start();
  tell({ type: 'status', state: 'running' });
  await client.resize(size);
  localTerminal.resize.mockResolvedValueOnce({ ok: false, error: '' }).mockResolvedValue(done);
  for (const cols of [90, 90, 90, 80]) await client.resize({ ...size, cols });
  // The starting size of 80 columns isn't sent again. The first 90 fails, so the second is sent
  // too; the third is known by then and skipped, and 80 is new again.
  expect(localTerminal.resize.mock.calls.map(([told]) => told.cols)).toEqual([90, 90, 80]);
});

test.each([
  ['LOCAL_OPERATION_CANCELED', 'stopped'],
  ['LOCAL_PTY_START_FAILED', 'error'],
])('a start that is refused with %s ends as %s, and another one is free', async (code, status) => {
  const first = start({ ok: false, error: '', code });
  await first.started;
  expect(client.state).toMatchObject({ status, error: code });
  const second = start();
  expect(client.state).toMatchObject({ status: 'opening', error: undefined });
  // This event comes late, from the refused start. Both starts use session `s`, but its request id
  // is the old one, so the second start must stay `opening`.
  first.tell({ type: 'status', state: 'running' });
  expect(client.state.status).toBe('opening');
  second.tell({ type: 'status', state: 'running' });
  expect(client.ready).toBe(true);
});

test('a shell that does not end stays until a forced close, or until it ends after all', async () => {
  const timeout = { ok: false, error: '', code: 'LOCAL_OPERATION_TIMEOUT' };
  const { tell } = start();
  tell({ type: 'status', state: 'running' });
  localTerminal.disconnect.mockResolvedValueOnce(timeout);
  expect(await client.disconnect(false, true)).toBe(false);
  expect(client.state).toMatchObject({ closeFailed: true, stopping: false });
  // After the timeout the shell takes no more input, yet still counts as there.
  expect([client.ready, client.active]).toEqual([false, true]);
  // The exit event arrives during the call, ahead of its answer.
  localTerminal.disconnect.mockImplementationOnce(async () => {
    tell({ ...exit, state: 'stopped' });
    return done;
  });
  expect(await client.disconnect(true)).toBe(true);
  expect(client.state).toMatchObject({ status: 'stopped', closeFailed: false });
});

test('a terminal that goes away takes its shell along, even one that is still starting', async () => {
  start();
  localTerminal.disconnect.mockResolvedValueOnce(done);
  expect(await client.destroy()).toBe(true);
  // No event has told of a session yet, so the request id is all that can name the shell.
  const { requestId } = localTerminal.start.mock.lastCall?.[0] ?? {};
  expect(localTerminal.disconnect).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ target: { requestId }, force: false }),
  );
});

test('a long paste leaves in pieces that the service takes, with every character whole', () => {
  // The leading `a` shifts the pairs: a packet holds up to 21,845 units, and the unit at that
  // index is the second half of an emoji, so the first packet ends at 21,844.
  const text = `a${'😀字'.repeat(60_000)}`;
  const packets = inputPackets(text);
  expect(packets.join('')).toBe(text);
  for (const packet of packets) {
    expect(new TextEncoder().encode(packet).length).toBeLessThanOrEqual(65_536);
    // Joining the packets would hide a pair that was cut in two; this finds the lone half.
    expect(packet.isWellFormed()).toBe(true);
  }
});
