import { anySignal } from '../../common/any_signal';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import { PanelRequestError } from './errors';
import { askPanel, type CertificateMemory, type Endpoint, type PanelCredentials } from './request';

/**
 * Talks to one panel. A panel lets in only the addresses that it knows; when it no longer knows ours, the client
 * binds it once by itself, for everybody who is asking, and asks again. Binding hands over the panel's whole key, so
 * that without TLS, where anybody may answer, a person has to want it.
 */
export class PanelClient {
  private readonly credentials: PanelCredentials;
  private readonly lifetime = new AbortController();
  private binding: Promise<void> | undefined;
  /** Counts the bindings that have succeeded: a refusal from before the last one says nothing any more. */
  private bindingVersion = 0;
  /** The one binding that the client may try by itself, until the panel has let us in again. */
  private recoveryAttempted = false;
  /** The person has just had it installed, and waits for it to let us in. */
  private isAwaited = false;

  constructor(
    { url, secretKey, token, proxyId }: PanelCredentials,
    private readonly certificates: CertificateMemory,
  ) {
    this.credentials = { url, secretKey, token, proxyId };
  }

  matches(panel: PanelCredentials): boolean {
    const { url, secretKey, token, proxyId } = this.credentials;
    const isSame = url === panel.url && secretKey === panel.secretKey && token === panel.token;
    return isSame && proxyId === panel.proxyId;
  }

  /** Ends whatever is being asked. */
  dispose(): void {
    this.lifetime.abort(new Refusal(say('PANEL_CHANGED')));
  }

  /** The first refusal binds, whatever the line is. */
  awaitBinding(): void {
    this.isAwaited = true;
  }

  /** Everybody who wants to bind shares one request. */
  rebind(): Promise<void> {
    if (this.lifetime.signal.aborted) return Promise.reject(this.lifetime.signal.reason);
    if (this.binding) return this.binding;
    this.recoveryAttempted = true;
    this.binding = this.post('bind')
      .then(() => {
        this.bindingVersion += 1;
        this.isAwaited = false;
      })
      .finally(() => {
        this.binding = undefined;
      });
    return this.binding;
  }

  async request(endpoint: Exclude<Endpoint, 'bind'>, signal?: AbortSignal): Promise<unknown> {
    const version = this.bindingVersion;
    try {
      return await this.ask(endpoint, signal);
    } catch (error) {
      this.throwIfCanceled(signal);
      if (!isUnbound(error)) throw error;
      if (this.binding || version === this.bindingVersion) {
        if (!this.binding && (this.recoveryAttempted || !this.mayBind)) throw error;
        await this.recover(signal);
      }
    }
    return this.ask(endpoint, signal);
  }

  private get mayBind(): boolean {
    return this.isAwaited || /^https:/i.test(this.credentials.url);
  }

  /** An answer shows that the panel knows us, unless a binding has come between. */
  private async ask(endpoint: Endpoint, signal?: AbortSignal): Promise<unknown> {
    const version = this.bindingVersion;
    const data = await this.post(endpoint, signal);
    if (!this.binding && version === this.bindingVersion) this.recoveryAttempted = false;
    return data;
  }

  private async recover(signal?: AbortSignal): Promise<void> {
    try {
      // One who gives up waiting takes nothing from the others.
      await untilAborted(signal, this.rebind());
    } catch (error) {
      this.throwIfCanceled(signal);
      const reason = error instanceof PanelRequestError ? error.message : say('REQUEST_FAILED');
      throw new PanelRequestError(say('PANEL_NOT_BOUND', { reason }), 'PANEL_IP_NOT_BOUND');
    }
  }

  private async post(endpoint: Endpoint, signal?: AbortSignal): Promise<unknown> {
    using canceled = anySignal(signal, this.lifetime.signal);
    return await askPanel(this.credentials, endpoint, this.certificates, canceled);
  }

  private throwIfCanceled(signal?: AbortSignal): void {
    signal?.throwIfAborted();
    this.lifetime.signal.throwIfAborted();
  }
}

const isUnbound = (error: unknown) =>
  error instanceof PanelRequestError && error.code === 'PANEL_IP_NOT_BOUND';
