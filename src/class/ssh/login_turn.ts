import { type ConnectionError, isRefusedLogin } from './client';
import type { SshConnectOptions } from './options';

/** What a person opens at once begins within this time; a later attempt is meant as one. */
const TOGETHER_MS = 2000;

/** By what they log in with, from their start to their end. */
const groups = new Map<string, Set<LoginTurn>>();

/**
 * A connection's place among those that log in alike. A server shuts out whoever fails too often, and a terminal comes
 * with files and a monitor, each over a connection of its own: so one offers its login ahead of the others, and when
 * that is refused, it is for all.
 */
export class LoginTurn {
  private readonly id: string;
  private readonly group: Set<LoginTurn>;
  private readonly goesFirst: boolean;
  private state: 'coming' | 'trying' | 'accepted' | 'refused' | 'over' = 'coming';
  private tell: (refusal?: ConnectionError) => void = () => {};
  /** Settles once the login has been tried, with what the server has refused it for. */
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

  /** True when the login may be offered at once, which the others then wait for. */
  take(): boolean {
    if (this.before()) return false;
    if (this.state === 'coming') this.state = 'trying';
    return true;
  }

  /** Completes when the turn is taken; fails like the one before when that was refused. */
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

  /** Whom to wait for: nobody while a connection stands that the same login has opened. */
  private before(): LoginTurn | undefined {
    const others = [...this.group];
    if (this.state !== 'coming' || others.some(({ state }) => state === 'accepted')) return undefined;
    return others.find(
      ({ state, goesFirst }) =>
        ['trying', 'refused'].includes(state) || (state === 'coming' && goesFirst && !this.goesFirst),
    );
  }
}
