import { newId, requireHandle } from '../../common/common';
import { sha256 } from '../../common/digest';
import { CodedError, Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { say } from '../../common/say';
import type { CloudUser } from '../../types/cloud_account';
import { decryptSecret, encryptSecret } from '../secrets/cipher';
import { ENCRYPTED_SETTINGS } from '../secrets/places';
import type { JsonStore } from '../storage/json_store';
import { SyncHistory } from './history';
import { recognize } from './known_account';
import { loadPicture } from './picture';
import { leaveQueueTo } from './queue';
import { CloudCode, type CloudReply, isUnauthorized, requestCloud } from './request';

interface TokenPair {
  token: string;
  refreshToken: string;
}

/** Set when the service has ended the sign-in, until the person signs in or out. */
const ENDED = 'cloud.signInEnded';

const NO_TOKENS: TokenPair = { token: '', refreshToken: '' };

/**
 * The cloud account of this installation. Its tokens are stored encrypted only, never logged and never
 * given to the page.
 */
export class CloudAccount {
  /** Grows whenever somebody signs in or out. */
  private session = 0;
  private tokens = NO_TOKENS;
  private renewal: Promise<boolean> | undefined;
  /** By their codes, each of which serves once. */
  private readonly lookedUp = new Map<string, { tokens: TokenPair; name: string | undefined }>();

  constructor(private readonly store: JsonStore) {}

  /** Whose account a code is for that the browser has handed over. Nobody is signed in by that. */
  async lookUp(code: string): Promise<CloudUser> {
    const tokens = await exchange(code);
    const user = await requestCloud<CloudUser>({ path: '/api/getUserInfo', headers: signedBy(tokens) });
    if (user.code !== CloudCode.success) throw new Refusal(user.message);
    this.lookedUp.set(code, { tokens, name: nameOf(user.data) });
    return user.data;
  }

  async login(code: string): Promise<void> {
    if (!this.lookedUp.has(code)) await this.lookUp(code);
    const found = this.lookedUp.get(code);
    if (!found) return;
    const { name, tokens } = found;
    const headers = signedBy(tokens);
    const account = await recognize(name, (path, body) => requestCloud({ path, body, headers }));
    // They know this account, and can't be loaded before it.
    const { leaveRecordsTo, takeUnsentRecords } = await import('./other_accounts');
    this.lookedUp.delete(code);
    if (this.hasTokens()) this.logout();
    this.session += 1;
    const history = new SyncHistory(this.store);
    const before = history.owner;
    const isOther = before && before !== account;
    if (isOther) {
      leaveQueueTo(before);
      leaveRecordsTo(before, account);
    }
    if (name) history.keepName(name, account);
    history.owner = account;
    if (isOther) takeUnsentRecords();
    // From now on, what is saved here is known to this one, and to no later one.
    history.account ??= account;
    this.keep(tokens);
  }

  logout(): void {
    this.session += 1;
    this.keep(NO_TOKENS);
    new SyncHistory(this.store).leave();
  }

  /** Whether it was the service, and not the person, that has ended the last sign-in. */
  hasEnded(): boolean {
    return this.store.get(ENDED, false);
  }

  private end(): void {
    this.logout();
    this.store.set(ENDED, true);
  }

  async isSignedIn(): Promise<boolean> {
    return this.hasTokens() || this.renew();
  }

  private hasTokens(): boolean {
    if (this.tokens.token && this.tokens.refreshToken) return true;
    const stored = {
      token: this.readToken(ENCRYPTED_SETTINGS.token),
      refreshToken: this.readToken(ENCRYPTED_SETTINGS.refreshToken),
    };
    if (!stored.token || !stored.refreshToken) return false;
    this.tokens = stored;
    return true;
  }

  /** For work that takes long: gives a check that fails once somebody else, or nobody, is signed in. */
  holdSession(): () => void {
    const { session } = this;
    return () => {
      if (session !== this.session) throw signedOut();
    };
  }

  /** Tells one account from another, and nothing about the person. */
  async identify(): Promise<string> {
    const history = new SyncHistory(this.store);
    history.owner ??= nameOf(await this.read<CloudUser | null>('/api/getUserInfo')) ?? newId();
    return history.owner;
  }

  /** The person's picture, for a page that loads nothing from elsewhere itself; empty when there is none. */
  async picture(): Promise<string> {
    const user = await this.read<CloudUser | null>('/api/getUserInfo');
    return user?.avatar ? loadPicture(user.avatar) : '';
  }

  /** What the account's own AI provider signs with; empty when nobody is signed in. */
  async accessToken(): Promise<string> {
    return (await this.isSignedIn()) ? this.tokens.token : '';
  }

  async renewedAccessToken(): Promise<string> {
    return (await this.renew()) ? this.tokens.token : '';
  }

  /** One of the account's records, for the page to show. */
  async read<T>(path: string): Promise<T> {
    if (!(await this.isSignedIn())) throw signedOut();
    try {
      const reply = await this.request<T>(path);
      if (reply.code !== CloudCode.success) throw new Refusal(reply.message);
      return reply.data;
    } catch (error) {
      throw isUnauthorized(error) ? signedOut() : error;
    }
  }

  /**
   * Sends a signed request, and again with renewed tokens when the service no longer takes them. It says
   * so in two ways, and the second may follow the first, so a request runs at most three times.
   */
  async request<T>(path: string, body?: object): Promise<CloudReply<T>> {
    let token = '';
    const requireSameAccount = this.holdSession();
    const send = () => {
      requireSameAccount();
      token = this.tokens.token;
      return requestCloud<T>({ path, body, headers: signedBy(this.tokens) });
    };
    try {
      const reply = await send();
      return reply.code === CloudCode.signedOut && (await this.renew(token)) ? await send() : reply;
    } catch (error) {
      if (isUnauthorized(error) && (await this.renew(token))) return send();
      throw error;
    }
  }

  /**
   * Whoever asks while a renewal runs shares it: a refresh token serves once. A request that was refused for
   * its token may also come late, when there is a newer one already.
   */
  private async renew(refused = this.tokens.token): Promise<boolean> {
    if (this.tokens.token && this.tokens.token !== refused) return true;
    this.renewal ??= this.requestTokens().finally(() => {
      this.renewal = undefined;
    });
    return this.renewal;
  }

  /** Without a network, or while the service is busy, it fails; the account stays, and the next request tries again. */
  private async requestTokens(): Promise<boolean> {
    const { refreshToken } = this.tokens;
    if (!refreshToken) return false;
    const headers = { 'Ref-Ter-Token': refreshToken };
    const request = requestCloud<TokenPair>({ path: '/oauth/refreshToken', body: {}, headers });
    const reply = await request.catch((error: unknown) => {
      if (!isUnauthorized(error)) throw error;
      return { code: CloudCode.signedOut, message: '', data: NO_TOKENS };
    });
    // The person has signed out meanwhile, or in with another account.
    if (this.tokens.refreshToken !== refreshToken) return false;
    const code = Number(reply.code);
    if (code === CloudCode.success) this.keep(reply.data);
    else if (code === CloudCode.signedOut) this.end();
    else throw new Refusal(reply.message);
    return code === CloudCode.success;
  }

  private keep({ token, refreshToken }: TokenPair): void {
    this.tokens = { token, refreshToken };
    const { store } = this;
    store.batch(() => {
      store.set(ENDED, false);
      store.set(ENCRYPTED_SETTINGS.token, token && encryptSecret(token));
      store.set(ENCRYPTED_SETTINGS.refreshToken, refreshToken && encryptSecret(refreshToken));
    });
  }

  private readToken(key: string): string {
    return decryptSecret(this.store.get(key)) ?? '';
  }
}

const signedBy = ({ token }: TokenPair) => ({ Authorization: `Bearer ${token}` });

/** What the account goes by now. Undefined where the service names neither a number nor an address. */
const nameOf = (user: CloudUser | null) =>
  user?.phone || user?.mail ? sha256(JSON.stringify([user.phone, user.mail])).slice(0, 32) : undefined;

async function exchange(code: string): Promise<TokenPair> {
  const reply = await requestCloud<TokenPair>({ path: '/oauth/token', body: { code } });
  if (Number(reply.code) !== CloudCode.success) throw new Refusal(reply.message);
  return reply.data;
}

export const cloudAccount = lazy(() => new CloudAccount(requireHandle('store')));

export const signedOut = () => new CodedError(say('SIGN_IN_FIRST'), CloudCode.signedOut);
