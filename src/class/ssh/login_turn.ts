import { type ConnectionError, isRefusedLogin } from './client';
import type { SshConnectOptions } from './options';

/** Connections that a person opens together begin within this time. A later one is meant as a new attempt. */
const TOGETHER_MS = 2000;

/**
 * Connections that log in alike, from their start to their end. The key is made of the server and the login.
 */
const groups = new Map<string, Set<LoginTurn>>();

/**
 * A connection's place among those that log in alike. A server shuts out clients that fail too often, and a
 * terminal comes with files and a monitor, each over a connection of its own. So one connection offers the
 * login first, and when that is refused, all of them fail.
 */
export class LoginTurn {
  private readonly id: string;
  private readonly group: Set<LoginTurn>;
  private readonly goesFirst: boolean;
  private state: 'coming' | 'trying' | 'accepted' | 'refused' | 'over' = 'coming';
  private tell: (refusal?: ConnectionError) => void = () => {};
  /** Settles once this connection has tried the login, with the refusal if there was one. */
  private readonly outcome = new Promise<ConnectionError | undefined>((settle) => {
    this.tell = settle;
  });

  constructor({ host, port, road, goesFirst = false, ...login }: SshConnectOptions) {
    const { username, password, privateKey, passphrase } = login;
    this.id = JSON.stringify([host, port, road, username, password, privateKey, passphrase]);
    this.goesFirst = goesFirst;
    this.group = groups.get(this.id) ?? new Set();
    groups.set(this.id, this.group.add(this));
  }

  /** True when this connection may offer its login now. The others then wait for the outcome. */
  take(): boolean {
    if (this.before()) return false;
    if (this.state === 'coming') this.state = 'trying';
    return true;
  }

  /** Completes when the turn has come. Fails when the server refused the connection before this one. */
  async wait(): Promise<void> {
    while (!this.take()) {
      const refusal = await this.before()?.outcome;
      if (refusal) throw refusal;
    }
  }

  accept(): void {
    this.state = 'accepted';
    this.tell();
  }

  /** Ending twice is harmless. */
  end(error?: ConnectionError | null): void {
    if (this.state === 'refused') return;
    const isRefused = this.state === 'trying' && isRefusedLogin(error ?? null);
    this.state = isRefused ? 'refused' : 'over';
    this.tell(isRefused && error ? error : undefined);
    if (isRefused) setTimeout(() => this.leave(), TOGETHER_MS).unref();
    else this.leave();
  }

  private leave(): void {
    this.group.delete(this);
    if (this.group.size === 0 && groups.get(this.id) === this.group) groups.delete(this.id);
  }

  /** The connection to wait for; none while another one with the same login is open. */
  private before(): LoginTurn | undefined {
    const others = [...this.group];
    if (this.state !== 'coming' || others.some(({ state }) => state === 'accepted')) return undefined;
    return others.find(
      ({ state, goesFirst }) =>
        ['trying', 'refused'].includes(state) || (state === 'coming' && goesFirst && !this.goesFirst),
    );
  }
}
