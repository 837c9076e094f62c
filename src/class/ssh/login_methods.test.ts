import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { trustedOptions } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import {
  PASSWORD,
  type Script,
  type ScriptedServer,
  startScriptedServer,
} from '../../../test/peers/scripted_ssh';
import { startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { WorkConnection } from '../server/connection';
import { knownHosts } from '../trust/known_hosts';
import { answerQuestions, dismiss, openNotices } from '../trust/notices';
import { logIn, logInBy, SshConnection } from './connection';
import { baseOptions, type SshConnectOptions } from './options';

let handles: Handles;
let server: ScriptedServer;
beforeEach(() => {
  handles = openHandles();
});
afterEach(async () => {
  vi.useRealTimers();
  await server?.close();
  handles.close();
});

async function serve(script: Script): Promise<SshConnectOptions> {
  server = await startScriptedServer(script);
  knownHosts().add(server, server.hostKey);
  const login = { username: 'me', password: PASSWORD, asksFor: 'terminal' } as const;
  return { ...baseOptions(server.host, server.port), ...login };
}

async function nextNotice() {
  await until(() => expect(openNotices()).toHaveLength(1));
  const [notice] = openNotices();
  if (notice?.kind !== 'login') throw new Error('Another question');
  return notice;
}

const hidden = (prompt: string) => ({ prompt, echo: false });

test.each([
  ['this thread', SshConnection],
  ['a thread of its own', WorkConnection],
])(
  'the saved password answers one question for it, the person the others in their time: in %s',
  async (_, Kind) => {
    const questions = [
      hidden('One-time password (OATH) for `me`: '),
      hidden('(me@server) 密码：'),
      hidden('New password: '),
      { prompt: 'Password or desk: ', echo: true },
    ];
    const options = await serve({ questions, answers: ['1', PASSWORD, '2', '3'] });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    const login = logInBy<SshConnection | WorkConnection>(Kind, options);
    const { id, questions: asked } = await nextNotice();
    expect(asked.map(({ text, isHidden }) => [text, isHidden])).toEqual([
      ['One-time password (OATH) for `me`:', true],
      ['New password:', true],
      ['Password or desk:', false],
    ]);
    await vi.advanceTimersByTimeAsync(60_000);
    vi.useRealTimers();
    answerQuestions(id, ['1', '2', '3']);
    (await login).destroy();
  },
);

test.runIf(canHaveOwnUser)(
  'a server that wants a password beside the key asks the person for it',
  async () => {
    const strict = await startSshServer({ config: ['AuthenticationMethods publickey,password'] });
    const login = logIn(trustedOptions(strict, { asksFor: 'terminal' }));
    answerQuestions((await nextNotice()).id, ['wrong']);
    await until(() => expect(openNotices()).toMatchObject([{ isRepeated: true }]));
    answerQuestions((await nextNotice()).id, [strict.password ?? '']);
    (await login).destroy();
    await strict.stop();
  },
);

test('a question ends with its login: put away, or the server has hung up', async () => {
  const options = await serve({ questions: [hidden('Code: ')] });
  const login = expect(logIn(options)).rejects.toThrow('没有回答服务器的问题');
  dismiss((await nextNotice()).id);
  await login;

  const left = expect(logIn({ ...options, username: 'other' })).rejects.toThrow();
  await nextNotice();
  server.connections.at(-1)?.end();
  await left;
  expect(openNotices()).toEqual([]);
});

test.each([
  ['Code: ', 'second-factor', '没有接受任何一次回答'],
  // The saved password may be wrong, too, and is offered to be corrected.
  ['Password: ', 'client-authentication', '登录被拒绝'],
])(
  'after three wrong codes beside %j, only what may be wrong is to be corrected',
  async (first, level, text) => {
    const options = await serve({ questions: [hidden(first), hidden('Token: ')] });
    const login = expect(logIn(options)).rejects.toMatchObject({
      message: expect.stringContaining(text),
      cause: { level },
    });
    for (let attempt = 0; attempt < 3; attempt++) answerQuestions((await nextNotice()).id, ['1', '2']);
    await login;
  },
);

test('a login without a person is cut off at the question, and leaves the turn to one with a person', async () => {
  const options = await serve({ questions: [hidden('Code: ')], answers: ['1'] });
  await expect(logIn({ ...options, asksFor: undefined })).rejects.toThrow('Code:');
  const login = logIn(options);
  answerQuestions((await nextNotice()).id, ['1']);
  (await login).destroy();
});

test('a server that asks without end gets no answer, and nobody hears of it', async () => {
  const questions = Array.from({ length: 1000 }, (_, at) => hidden(`${at}: `));
  await expect(logIn(await serve({ questions }))).rejects.toThrow();
  expect(openNotices()).toEqual([]);
});
