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

/** Stored when the service has ended the sign-in, until the person signs in or out. */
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
  /** What `lookUp` has found for each code, kept for `login`: a code can be exchanged only once. */
  private readonly lookedUp = new Map<string, { tokens: TokenPair; name: string | undefined }>();

  constructor(private readonly store: JsonStore) {}

  /** Finds the account that the browser's sign-in code is for, without signing in. */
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
    // These modules import this one, so they can only be loaded here.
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
    // From now on, what is saved here belongs to this account, and no later one learns of it.
    history.account ??= account;
    this.keep(tokens);
  }

  logout(): void {
    this.session += 1;
    this.keep(NO_TOKENS);
    new SyncHistory(this.store).leave();
  }

  /** Whether the service, and not the person, has ended the last sign-in. */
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

  /** For long work: gives a check that throws once this account is no longer the one that is signed in. */
  holdSession(): () => void {
    const { session } = this;
    return () => {
      if (session !== this.session) throw signedOut();
    };
  }

  /** An id for the account that tells it from others and says nothing about the person. */
  async identify(): Promise<string> {
    const history = new SyncHistory(this.store);
    history.owner ??= nameOf(await this.read<CloudUser | null>('/api/getUserInfo')) ?? newId();
    return history.owner;
  }

  /**
   * The person's picture as a data address, since the page loads nothing from other sites. Empty when there
   * is none.
   */
  async picture(): Promise<string> {
    const user = await this.read<CloudUser | null>('/api/getUserInfo');
    return user?.avatar ? loadPicture(user.avatar) : '';
  }

  /** The token that the account's own AI provider is called with; empty when nobody is signed in. */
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
   * Sends a signed request, and again with renewed tokens when the service no longer takes them. The service
   * refuses a token in two ways, and the second may follow the first, so a request runs at most three times.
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
   * Calls share a renewal that is running, because a refresh token can be used only once. `refused` is the
   * token that the service has refused: if there is a newer one already, nothing needs to be renewed.
   */
  private async renew(refused = this.tokens.token): Promise<boolean> {
    if (this.tokens.token && this.tokens.token !== refused) return true;
    this.renewal ??= this.requestTokens().finally(() => {
      this.renewal = undefined;
    });
    return this.renewal;
  }

  /**
   * Fails without a network, or while the service is busy. The account then stays signed in, and the next
   * request tries again.
   */
  private async requestTokens(): Promise<boolean> {
    const { refreshToken } = this.tokens;
    if (!refreshToken) return false;
    const headers = { 'Ref-Ter-Token': refreshToken };
    const request = requestCloud<TokenPair>({ path: '/oauth/refreshToken', body: {}, headers });
    const reply = await request.catch((error: unknown) => {
      if (!isUnauthorized(error)) throw error;
      return { code: CloudCode.signedOut, message: '', data: NO_TOKENS };
    });
    // Meanwhile the person has signed out, or in with another account.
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

/** An id made of the account's phone number and mail address; undefined when the service names neither. */
const nameOf = (user: CloudUser | null) =>
  user?.phone || user?.mail ? sha256(JSON.stringify([user.phone, user.mail])).slice(0, 32) : undefined;

async function exchange(code: string): Promise<TokenPair> {
  const reply = await requestCloud<TokenPair>({ path: '/oauth/token', body: { code } });
  if (Number(reply.code) !== CloudCode.success) throw new Refusal(reply.message);
  return reply.data;
}

export const cloudAccount = lazy(() => new CloudAccount(requireHandle('store')));

export const signedOut = () => new CodedError(say('SIGN_IN_FIRST'), CloudCode.signedOut);
