/** An SSH server whose every answer a test decides: for faults that a real one doesn't show on demand. */
import type { AddressInfo } from 'node:net';
import { isDeepStrictEqual } from 'node:util';
import ssh2, { type Algorithms, type Connection, type Prompt, type ServerChannel, type Session } from 'ssh2';

export interface ScriptedServer {
  host: string;
  port: number;
  user: string;
  password: string;
  /** As clients see it. */
  hostKey: Buffer;
  /** Connections that have come so far, and what they asked to log in with. */
  connections: Connection[];
  logins: string[];
  close(): Promise<void>;
}

export interface Script {
  hostKey?: string;
  port?: number;
  algorithms?: Algorithms;
  /** The only password that is let in. */
  password?: string;
  /** Asked of every login in place of a password. */
  questions?: (string | Prompt)[];
  /** The only ones that are let in; without them no answer is right. */
  answers?: string[];
  /** Sent before every login. */
  banner?: string;
  /** False leaves every login without an answer. */
  answersLogins?: boolean;
  /** Answers to logins wait for this. */
  held?: Promise<void>;
  /** Opens whatever channel a client wants forwarded, to nowhere. */
  forwards?: boolean;
  connected?(connection: Connection): void;
  session?(session: Session, connection: Connection): void;
  /** A shell with a pseudo-terminal; leave out to refuse shells. */
  shell?(channel: ServerChannel, connection: Connection): void;
}

export const PASSWORD = 'letmein';

export function makeHostKey(): string {
  return ssh2.utils.generateKeyPairSync('ed25519').private;
}

export async function startScriptedServer(script: Script): Promise<ScriptedServer> {
  const connections: Connection[] = [];
  const logins: string[] = [];
  const hostKey = script.hostKey ?? makeHostKey();
  const parsed = ssh2.utils.parseKey(hostKey);
  if (parsed instanceof Error) throw parsed;
  const { algorithms, banner } = script;
  const server = new ssh2.Server({ hostKeys: [hostKey], algorithms, banner }, (connection) => {
    connections.push(connection);
    script.connected?.(connection);
    connection.on('error', () => {
      // Tests cut connections on purpose.
    });
    connection.on('authentication', async (login) => {
      if (script.answersLogins === false) return;
      if (login.method !== 'none') {
        logins.push(login.method);
        await script.held;
      }
      if (login.method === 'keyboard-interactive') {
        login.prompt(script.questions ?? [], (answers) => {
          if (script.answers && isDeepStrictEqual(answers, script.answers)) login.accept();
          else login.reject(['keyboard-interactive']);
        });
      } else if (script.questions) login.reject(['keyboard-interactive']);
      else if (login.method === 'password' && login.password === (script.password ?? PASSWORD))
        login.accept();
      else login.reject(['password']);
    });
    if (script.forwards) connection.on('tcpip', (accept) => accept().resume());
    connection.on('session', (accept) => {
      const session = accept();
      script.session?.(session, connection);
      session.on('pty', (allow) => allow?.());
      session.on('shell', (allow, refuse) => {
        if (script.shell) script.shell(allow(), connection);
        else refuse();
      });
    });
  });
  await new Promise<void>((listening) => server.listen(script.port ?? 0, '127.0.0.1', listening));
  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    user: 'me',
    password: script.password ?? PASSWORD,
    hostKey: parsed.getPublicSSH(),
    connections,
    logins,
    close: () =>
      new Promise((closed) => {
        server.close(() => closed());
        for (const connection of connections) connection.end();
      }),
  };
}

/** Gives what a server's `sh` was sent, whose outputs begin with that, and which ends when it is stopped. */
export function takeCommand(channel: ServerChannel): Promise<string> {
  channel.on('end', () => {
    channel.exit('KILL');
    channel.close();
  });
  return new Promise((resolve) => {
    let script = '';
    channel.on('data', (block: Buffer) => {
      script += block;
      if (!script.endsWith('\n} 3<&0\n')) return;
      const [, mark] = /^printf '%s\\n' (\S+) >&2$/m.exec(script) ?? [];
      channel.write(`${mark}\n`);
      channel.stderr.write(`${mark}\n`);
      resolve(script);
    });
  });
}
