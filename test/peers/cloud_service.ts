/**
 * A small cloud service: accounts, tokens that expire, and numbered changes of saved records. It speaks
 * what the real one speaks, and can be told to fail in the ways that networks and servers do.
 */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

const SUCCESS = 1000;
const SIGNED_OUT = 1004;
/** Every account's, and nobody else's: it is so many pixels wide. */
export const PORTRAIT_WIDTH = 37;
const PORTRAIT = `<svg xmlns="http://www.w3.org/2000/svg" width="${PORTRAIT_WIDTH}" height="37"><path d="M0 0h37v37H0z"/></svg>`;

/** `lost`: the service does its work, but its answer never arrives. `silent`: it says nothing at all. */
export type Fault = 'refuse' | 'unauthorized' | 'cut' | 'lost' | 'silent';

interface Change {
  ServerSeq: number;
  ExtId: string;
  TableName: string;
  Action: string;
  Value: string;
}

interface Body {
  code?: string;
  lastSeq?: number;
  table?: string;
  extId?: string;
  action?: string;
  value?: string;
}

export class CloudService {
  readonly requests: string[] = [];
  readonly reports: { path: string; body: object }[] = [];
  /** The versions that it knows, the current one first, and where the update feed lies. */
  releases: { version: string; createdAt: number; changelog: string }[] = [];
  feed = '';
  /** What the AI service answers that comes with an account. */
  aiModels: object = [];
  /** The phone number and the mail address of each account that hasn't the usual ones. */
  readonly people = new Map<string, { phone: string; mail: string }>();
  /** So many changes it hands out in one answer. */
  changesAtOnce = Number.POSITIVE_INFINITY;
  /** Decides over each request before it is answered. */
  fault: (path: string, body: Body) => Fault | undefined | Promise<Fault | undefined> = () => undefined;
  private readonly changes = new Map<string, Change[]>();
  private readonly tokens = new Map<string, string>();
  private readonly refreshTokens = new Map<string, string>();
  private readonly server = createServer((request, response) => void this.answer(request, response));

  async listen(port = 0): Promise<string> {
    await new Promise<void>((done) => this.server.listen(port, '127.0.0.1', done));
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }

  /** The access tokens are no longer taken; the refresh tokens are. */
  expireTokens(): void {
    this.tokens.clear();
  }

  /** Whoever signs in with its name again gets a new and empty one. */
  deleteAccount(account: string): void {
    this.changes.delete(account);
    for (const tokens of [this.tokens, this.refreshTokens])
      for (const [token, owner] of tokens) if (owner === account) tokens.delete(token);
  }

  changesOf(account: string): Change[] {
    const changes = this.changes.get(account) ?? [];
    this.changes.set(account, changes);
    return changes;
  }

  addChange(account: string, change: Omit<Change, 'ServerSeq'>): void {
    const changes = this.changesOf(account);
    changes.push({ ...change, ServerSeq: (changes.at(-1)?.ServerSeq ?? 0) + 1 });
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '/';
    const body: Body = JSON.parse((await text(request)) || '{}');
    this.requests.push(path);
    if (path === '/portrait') return void response.setHeader('Content-Type', 'image/svg+xml').end(PORTRAIT);
    const fault = await this.fault(path, body);
    if (fault === 'silent') return;
    if (fault === 'cut') return void request.socket.destroy();
    if (fault === 'unauthorized') return void response.writeHead(401).end();
    const reply = fault === 'refuse' ? refusal(1500, '服务繁忙') : this.reply(path, body, request);
    if (fault === 'lost') return void request.socket.destroy();
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(reply));
  }

  private reply(path: string, body: Body, request: IncomingMessage): object {
    switch (path) {
      case '/oauth/token':
        // The code that a test or a person enters names the account.
        return body.code === 'wrong' ? refusal(1001, '授权码无效') : success(this.newTokens(body.code ?? ''));
      case '/oauth/refreshToken': {
        const token = String(request.headers['ref-ter-token']);
        const account = this.refreshTokens.get(token);
        this.refreshTokens.delete(token);
        return account ? success(this.newTokens(account)) : refusal(SIGNED_OUT, '登录已失效');
      }
      case '/client/versions':
        return success(this.releases.map((release, id) => ({ ...release, id, is_latest: id === 0 })));
      case '/client/last_version':
        return success({ version: this.releases[0]?.version, url: this.feed });
      case '/client/install':
      case '/client/usage_stat':
        this.reports.push({ path, body });
        return success(null);
    }
    const account = this.tokens.get(String(request.headers.authorization).replace('Bearer ', ''));
    return account ? this.accountReply(path, body, account, request) : refusal(SIGNED_OUT, '请先登录');
  }

  private accountReply(path: string, body: Body, account: string, { headers }: IncomingMessage): object {
    if (path.startsWith('/kvai/v1/models')) return this.aiModels;
    switch (path) {
      case '/api/getUserInfo':
        return success({
          ...(this.people.get(account) ?? { phone: '', mail: `${account}@example.com` }),
          avatar: `http://${headers.host}/portrait`,
        });
      case '/cloud/sub':
        return success([]);
      case '/api/aiPay/credit':
        return success({ credit: 0 });
      case '/cloud/sync/pull':
        return success({
          items: this.changesOf(account)
            .filter((change) => change.ServerSeq > (body.lastSeq ?? 0))
            .slice(0, this.changesAtOnce),
        });
      case '/cloud/sync/push': {
        const { table = '', extId = '', action = '', value = '' } = body;
        this.addChange(account, { TableName: table, ExtId: extId, Action: action, Value: value });
        return success(null);
      }
      default:
        return refusal(1404, '没有这个接口');
    }
  }

  private newTokens(account: string): { token: string; refreshToken: string } {
    const pair = { token: randomUUID(), refreshToken: randomUUID() };
    this.tokens.set(pair.token, account);
    this.refreshTokens.set(pair.refreshToken, account);
    return pair;
  }
}

const success = (data: unknown) => ({ code: SUCCESS, message: '', data });
const refusal = (code: number, message: string) => ({ code, message, data: null });
