import { anySignal } from '../../common/any_signal';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import { PanelRequestError } from './errors';
import { askPanel, type CertificateMemory, type Endpoint, type PanelCredentials } from './request';

/**
 * Talks to one panel. A panel only answers addresses that it knows. When it no longer knows ours, the client
 * binds it again once, for all callers that are waiting, and repeats their questions. Binding sends the
 * panel's whole key. Without TLS anybody could receive that, so then the person has to ask for it.
 */
export class PanelClient {
  private readonly credentials: PanelCredentials;
  private readonly lifetime = new AbortController();
  private binding: Promise<void> | undefined;
  /** Counts the successful bindings, since a refusal from before the last one no longer matters. */
  private bindingVersion = 0;
  /**
   * True once the client has tried to bind by itself. It may do that only once until the panel answers again.
   */
  private recoveryAttempted = false;
  /** True while the person waits for a newly installed panel to let this machine in. */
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

  /** Ends all running requests. */
  dispose(): void {
    this.lifetime.abort(new Refusal(say('PANEL_CHANGED')));
  }

  /** Lets the first refusal start a binding, even without TLS. */
  awaitBinding(): void {
    this.isAwaited = true;
  }

  /** Binds the panel. Callers that ask at the same time share one request. */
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

  /**
   * Sends a question. An answer shows that the panel knows us, so the client may bind by itself again, unless
   * a binding came in between.
   */
  private async ask(endpoint: Endpoint, signal?: AbortSignal): Promise<unknown> {
    const version = this.bindingVersion;
    const data = await this.post(endpoint, signal);
    if (!this.binding && version === this.bindingVersion) this.recoveryAttempted = false;
    return data;
  }

  private async recover(signal?: AbortSignal): Promise<void> {
    try {
      // If this caller stops waiting, the binding goes on for the others.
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
