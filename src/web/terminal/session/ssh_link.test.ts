/*
 * Plays the server's side against an `SshLink` and checks what reaches the terminal, the status
 * callback and the ssh calls. A fake `window` holds the latest listener, so a test sends events
 * through `emit`, while the screen is a plain string that `leave` empties. `connection` has no
 * answer of its own: a test has to supply one before the link connects. The link and the store are
 * made anew before each test, and the link is disconnected after it.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../../test/peers/until';
import type { HostAccess } from '../../../types/saved_host';
import { SSH_AUTH_FAILED_LEVEL, type SshEvent, sshStatus } from '../../../types/ssh_event';
import { useTerminalStore } from '../../stores/terminal';
import { SshLink } from './ssh_link';

/**
 * Mock factories run before the imports, so the function that they hand out has to be created just
 * as early.
 */
const showErrorToast = vi.hoisted(() => vi.fn());
vi.mock('../../widgets/toasts', () => ({ showErrorToast }));
// As the connection counts as awaited, a reconnect also brings the server's page to the front.
vi.mock('../../focus/awaited', () => ({ isAwaited: () => true, isStartAwaited: () => true }));
// A text is the last part of its key: `extra.terminal.authFailed` shows as `authFailed`.
vi.mock('../../locales', () => ({ t: (path: string) => path.split('.').at(-1) }));

const ssh = {
  connection: vi.fn(),
  disconnect: vi.fn(async () => ({ ok: true })),
  input: vi.fn(async () => ({ ok: true })),
  setWindow: vi.fn(async () => ({ ok: true })),
  acknowledgeOutput: vi.fn(),
};
/** Sends an event to the link under test. */
let emit: (event: SshEvent) => void;
/**
 * Holds one listener at a time. The link has to unsubscribe before it subscribes again; the other
 * way round, the empty function would take the place of the new listener.
 */
const on = (listener: typeof emit) => {
  emit = listener;
  return () => {
    emit = () => {};
  };
};
const terminal = { get: vi.fn() };
vi.stubGlobal('window', { ssh, terminal, ssh_callbacks: { on } });

const params = { host: 'first' } as HostAccess;
let screen: string;
let statuses: number[];
let link: SshLink;

beforeEach(() => {
  vi.clearAllMocks();
  setActivePinia(createPinia());
  screen = '';
  statuses = [];
  link = new SshLink(
    {
      // Reports the text as drawn at once, which ends the connecting state and counts the
      // characters for the acknowledgement.
      write(text, taken) {
        screen += text;
        taken?.();
      },
      say: (lines) => (screen += lines),
      leave: () => (screen = ''),
      open() {},
      replay: () => {},
      retryLine: (hasFailed) => (hasFailed ? 'retry\r\n' : 'again\r\n'),
    },
    params,
    'terminal:1',
    (status) => statuses.push(status),
  );
});

afterEach(() => link.disconnect());

const data = (termId: string, message: string): SshEvent => ({ termId, type: 'data', message });
const status = (termId: string, value: 1 | 2 | 3 | 4, message: string, level?: string): SshEvent => ({
  termId,
  type: 'status',
  status: value,
  message: `${message}\r\n`,
  ...(level && { level }),
});

async function connect(id: string): Promise<void> {
  ssh.connection.mockResolvedValueOnce({ ok: true, data: id });
  await link.connect();
}

test('events that come before the answer are drawn in their order, those of other sessions are not', async () => {
  // The link has no id yet when these events come, so it keeps them by session and plays back
  // those of 7 once the answer names it.
  ssh.connection.mockImplementationOnce(async () => {
    // A flood of output in another session takes no room from the events of this one.
    for (let line = 0; line < 1000; line++) emit(data('other', 'not mine'));
    emit(status('7', sshStatus.CONNECTED, 'Connected'));
    emit(data('7', 'one '));
    emit(data('7', 'two'));
    return { ok: true, data: '7' };
  });
  expect(await link.connect()).toBe(true);
  emit(data('other', 'not mine'));
  expect(screen).toBe('one two');
  // 0 is the attempt, the first 1 the status event, and the other two come with the two blocks of
  // output.
  expect(statuses).toEqual([0, 1, 1, 1]);
  await link.input('ls\r');
  expect(ssh.input).toHaveBeenCalledExactlyOnceWith('7', 'ls\r');
  // Four and three characters that were drawn in the same run make one acknowledgement of 7.
  expect(ssh.acknowledgeOutput).toHaveBeenCalledExactlyOnceWith('7', 7);
});

test('an attempt that was given up closes its late session and says nothing', async () => {
  // The answers are held back so that they can come in another order than the attempts.
  const answers: ((answer: object) => void)[] = [];
  ssh.connection.mockImplementation(() => new Promise((answer) => answers.push(answer)));
  const first = link.connect();
  // This call returns before it takes an attempt number, so the first attempt stays valid until
  // `reconnect` gives it up.
  expect(await link.connect()).toBe(false);
  const second = link.reconnect();
  await until(() => expect(answers).toHaveLength(2));
  answers[1]?.({ ok: true, data: 'second' });
  await second;
  emit(data('second', 'here'));
  const before = [...statuses];

  // The first attempt's number is out of date by now, so its session is closed and the second one
  // keeps its id, screen and statuses.
  answers[0]?.({ ok: true, data: 'first' });
  expect(await first).toBe(false);
  expect(ssh.disconnect).toHaveBeenCalledExactlyOnceWith('first');
  expect([link.getSessionId(), screen, statuses]).toEqual(['second', 'here', before]);
  expect(showErrorToast).not.toHaveBeenCalled();

  const third = link.reconnect();
  await until(() => expect(answers).toHaveLength(3));
  // The third session has no id yet, so it can be closed only when its answer comes.
  await link.disconnect();
  answers[2]?.({ ok: true, data: 'third' });
  await third;
  expect(ssh.disconnect).toHaveBeenLastCalledWith('third');
  // `clearAllMocks` forgets the calls but keeps the implementation, which would stay in place for
  // the tests that follow.
  ssh.connection.mockReset();
});

test('a session that could not begin says why, once, in its terminal', async () => {
  ssh.connection.mockResolvedValueOnce({ ok: false, error: 'No proxy' });
  expect(await link.connect()).toBe(false);
  expect(screen).toContain('No proxy\r\n');
  expect(showErrorToast).not.toHaveBeenCalled();
  expect([statuses, link.connecting]).toEqual([[0, 2], false]);
});

test('a refused login is told once, and Enter waits for other credentials', async () => {
  const refused = vi.fn();
  link.onAuthFailed = refused;
  await connect('1');
  emit(status('1', sshStatus.ERROR, 'No way in', SSH_AUTH_FAILED_LEVEL));
  // The id outlives the refusal, so this event still arrives, but `authFailed` is already set: the
  // message is written without the hint and without a second callback.
  emit(status('1', sshStatus.ERROR, 'No way in', SSH_AUTH_FAILED_LEVEL));
  expect(screen).toBe('No way in\r\nauthFailed\r\nNo way in\r\n');
  expect(refused).toHaveBeenCalledOnce();
  // Each refusal gives 4 for the error and then 2, which `end` reports.
  expect(statuses).toEqual([0, 4, 2, 4, 2]);
  expect(link.isOpening()).toBe(true);

  // The host's record was corrected meanwhile, here or on another device.
  const server = { key: 'terminal:1', id: '1', name: '', iconName: '', params };
  // With the server in the store, the link asks for its present access instead of using the
  // `first` that it was made with.
  terminal.get.mockResolvedValueOnce({ ok: true, data: { host: 'edited', pass: 'right' } });
  useTerminalStore().serverList.push({ ...server, status: 0, tabList: [] } as never);
  ssh.connection.mockResolvedValueOnce({ ok: true, data: '2' });
  await link.reconnect();
  expect(ssh.connection).toHaveBeenLastCalledWith(expect.objectContaining({ host: 'edited', pass: 'right' }));
  expect(useTerminalStore().serverConnectionActivation).toEqual({ id: '1', sequence: 1 });
});

test.each<[string, () => Promise<void> | void, string]>([
  [
    'the line dropped',
    () => emit(status('1', sshStatus.DISCONNECTED, 'Connection closed')),
    'Connection closed\r\nretry\r\n',
  ],
  [
    'somebody left the shell',
    () => emit(status('1', sshStatus.CHANNEL_DISCONNECTED, 'Over')),
    'Over\r\nagain\r\n',
  ],
  [
    'the handshake broke off',
    () => emit({ termId: '1', type: 'debug', message: 'Sending DISCONNECT (11)' }),
    'retry\r\n',
  ],
  ['the person closed it', () => link.disconnect(), 'again\r\n'],
])('Enter starts again after %s', async (_name, drop, message) => {
  await connect('1');
  // A trace without `Sending DISCONNECT` in it changes nothing.
  emit({ termId: '1', type: 'debug', message: 'Inbound: CHANNEL_EOF' });
  expect(screen).toBe('');
  await drop();
  expect(screen).toBe(message);
  expect([link.isReady(), link.isOpening()]).toEqual([false, false]);
  ssh.connection.mockResolvedValueOnce({ ok: true, data: '2' });
  await link.reconnect();
  expect(link.getSessionId()).toBe('2');
  // `leave` has emptied the screen, and the new session hasn't written anything yet.
  expect(screen).toBe('');
});
