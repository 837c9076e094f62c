import { messageOf, Refusal } from '../../../common/errors';
import { untilAborted } from '../../../common/until_aborted';
import type { HostAccess } from '../../../types/saved_host';
import { tellMoved } from '../../place';
import { type CommandLimits, type CommandResult, outputOf } from '../../server/command';
import type { OnServer } from '../../server/open_server';
import { ServerLogin } from '../../sftp/server_login';
import { buildSshConnectConfig, placeOfHost } from '../../ssh/prepare';
import type { ResourceScope } from './operations';
import { movedSince } from './saved_connections';

/** The library's own words for a login that may do nothing more at the same time. Nothing has begun then. */
const NO_ROOM = 'Channel open failure';
/** From the question for the files of a server that somebody is logged in to. */
const FILES_LIMIT_MS = 15_000;

/** A host with one login for all that is asked of it, or more where the server lets each do little at a time. */
export class HostLogin {
  private readonly logins: Promise<ServerLogin>[] = [];
  private readonly place: string;

  /** The signal ends all of it. */
  constructor(
    private readonly access: HostAccess,
    private readonly signal: AbortSignal,
    private readonly waiting?: ResourceScope['waiting'],
  ) {
    this.place = placeOfHost(access);
  }

  run(command: string, options?: CommandLimits): Promise<CommandResult> {
    return this.withRoom((login) => login.run(command, options));
  }

  /** Does something with its files, and with commands beside them. */
  readonly onServer: OnServer = async (work) => {
    const login = await this.withRoom(openFiles);
    return login.onServer((files, { place }) =>
      work(files, {
        place,
        run: async (command, limits) => outputOf(await this.run(command, limits)),
        runToEnd: (script) => this.withRoom(({ server }) => server.runToEnd(script)),
      }),
    );
  };

  async close(): Promise<void> {
    await Promise.allSettled(this.logins.map(async (login) => (await login).close()));
  }

  /** Asks the next login where the server has refused to begin. Whatever has begun is never asked for twice. */
  private async withRoom<T>(begin: (login: ServerLogin) => Promise<T>): Promise<T> {
    for (let at = 0; ; at += 1) {
      const isNew = at === this.logins.length;
      if (isNew) this.logins.push(this.logIn());
      const login = await (this.logins[at] as Promise<ServerLogin>);
      try {
        return await begin(login);
      } catch (error) {
        if (isNew || !messageOf(error).includes(NO_ROOM)) throw error;
      }
    }
  }

  private async logIn(): Promise<ServerLogin> {
    const place = placeOfHost(this.access);
    // The person may have changed a shared login, a proxy or a jump host since the first one.
    if (place !== this.place) throw movedSince(tellMoved(this.place, place));
    let isWaiting = false;
    const waiting = (begun: boolean) => {
      if (begun !== isWaiting) this.waiting?.(begun);
      isWaiting = begun;
    };
    try {
      const options = await buildSshConnectConfig(this.access, { signal: this.signal, waiting });
      return await ServerLogin.open(options, this.signal);
    } finally {
      // Nothing more comes of a connection that has ended during a question.
      waiting(false);
    }
  }
}

async function openFiles(login: ServerLogin): Promise<ServerLogin> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Refusal('SFTP 连接超时')), FILES_LIMIT_MS).unref();
  try {
    await untilAborted(
      limit.signal,
      login.onServer(async () => {}),
    );
    return login;
  } finally {
    clearTimeout(timer);
  }
}
