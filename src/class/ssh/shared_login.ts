import { type Duplex, duplexPair } from 'node:stream';
import type { Client, ClientChannel, ServerChannel, Session } from 'ssh2';
import { askServer } from './ask_server';
import { ssh2 } from './library';

/**
 * A server that opens no channel beside the shell, or answers no command within this time, gets a login for
 * each connection.
 */
const PROBE_LIMIT_MS = 5000;

/**
 * The server in this process ends no connection that is silent, since the line to the real server may be. The
 * library takes no zero.
 */
const UNHURRIED = { keepaliveInterval: 2 ** 31 - 1 };

/** The logins of all open terminals, oldest first. */
const logins = new Set<SharedLogin>();

/** The newest login at a place that a person has answered questions for, if one stands. */
export const findSharedLogin = (place: string): SharedLogin | undefined =>
  [...logins].findLast((login) => login.place === place);

/**
 * A terminal's connection that carries others, so that a server asks for one code and not for one each. The
 * others speak SSH with a server in this process, which passes their channels on, so they work as they would
 * with the real server.
 */
export class SharedLogin {
  private readonly users = new Set<Duplex>();
  private isSilent = false;
  private mayCarry = false;
  private readonly probe: Promise<boolean>;
  private whenUnused: (() => void) | undefined;

  /** `shellIsOpen` comes first: on a server that allows few channels, the shell has the first one. */
  constructor(
    readonly place: string,
    private readonly client: Client,
    shellIsOpen: Promise<unknown>,
    /** Called when somebody waits for an answer over the terminal's connection. */
    private readonly asked: () => void,
  ) {
    this.probe = shellIsOpen
      .then(() => askServer(client, ':', PROBE_LIMIT_MS))
      .then(
        () => true,
        () => false,
      );
    void this.probe.then((mayCarry) => {
      this.mayCarry = mayCarry;
    });
    logins.add(this);
    client.once('close', () => {
      logins.delete(this);
      for (const user of this.users) user.destroy();
    });
  }

  get isUsable(): boolean {
    return this.mayCarry && !this.isSilent;
  }

  /**
   * The line carries nothing, or does so again. The connections that it carries are paused meanwhile and find
   * out for themselves.
   */
  set silent(isSilent: boolean) {
    this.isSilent = isSilent;
    for (const near of this.users) isSilent ? near.pause() : near.resume();
  }

  /**
   * Opens a way to the server for one more connection; undefined where that connection needs a login of its
   * own.
   */
  async open() {
    if (!(await this.probe) || this.isSilent || !logins.has(this)) return undefined;
    const [near, far] = duplexPair();
    const server = new (ssh2().Server)({ hostKeys: [ownKey()], ...UNHURRIED }, (connection) => {
      connection.on('authentication', (login) => login.accept());
      connection.on('session', (accept) => this.serve(accept()));
      // Connections may be cut without a word, which is no error here.
      connection.on('error', () => {});
    });
    this.users.add(near);
    near.once('close', () => far.destroy());
    far.once('close', () => {
      this.users.delete(near);
      near.destroy();
      if (this.users.size === 0) this.whenUnused?.();
    });
    server.injectSocket(near as never);
    return far;
  }

  /** The terminal has closed. `end` is called once no other connection uses the login. */
  leave(end: () => void): void {
    logins.delete(this);
    if (this.users.size === 0) end();
    else this.whenUnused = end;
  }

  private serve(session: Session): void {
    let remote: ClientChannel | undefined;
    const passOn =
      (accept: () => ServerChannel, refuse: () => void) =>
      (error: Error | undefined, channel: ClientChannel) => {
        if (error) return refuse();
        remote = channel;
        const near = accept();
        near.on('data', this.asked);
        join(near, channel);
      };
    session.on('exec', (accept, refuse, { command }) => {
      this.attempt(() => this.client.exec(command, passOn(accept, refuse)), refuse);
    });
    session.on('subsystem', (accept, refuse, { name }) => {
      this.attempt(() => this.client.subsys(name, passOn(accept as () => ServerChannel, refuse)), refuse);
    });
    session.on('signal', (_accept, _refuse, { name }) => remote?.signal(name));
  }

  /** The library throws where the connection has gone. */
  private attempt(ask: () => void, refuse: () => void): void {
    try {
      ask();
    } catch {
      refuse();
    }
  }
}

/** The host key of the SSH server inside this program, which only the program reaches. */
let key: string | undefined;
function ownKey(): string {
  key ??= ssh2().utils.generateKeyPairSync('ed25519').private;
  return key;
}

function join(near: ServerChannel, remote: ClientChannel): void {
  near.pipe(remote);
  remote.pipe(near, { end: false });
  remote.stderr.pipe(near.stderr, { end: false });
  // Sent ahead of the close: a command that has left something in the background closes late, and its caller
  // waits only for the exit code.
  remote.on('exit', (code: number | null, signal?: string, hasCore?: boolean, message?: string) => {
    if (code === null) near.exit(String(signal).replace(/^SIG/, ''), hasCore, message);
    else near.exit(code);
  });
  remote.on('error', () => {});
  near.on('error', () => {});
  remote.on('close', () => near.end());
  near.on('close', () => remote.close());
}
