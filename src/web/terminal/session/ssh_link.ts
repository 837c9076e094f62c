import type { HostAccess } from '../../../types/saved_host';
import { NO_ANSWER } from '../../../types/service_result';
import { SSH_KEY_LOCKED, type SshEvent, type SshStatusEvent, sshStatus } from '../../../types/ssh_event';
import { isAwaited } from '../../focus/awaited';
import { t } from '../../locales';
import type { LoginRefusal } from '../../reconnect_groups';
import { currentAccess } from '../../stores/saved/host_access';
import { useTerminalStore } from '../../stores/terminal';
import { showErrorToast } from '../../widgets/toasts';
import { isAuthFailurePayload } from './auth_failure';
import type { LastOutput, TerminalSize, TerminalTransport } from './transport';

/** What the link calls on its terminal. */
interface LinkScreen {
  write(text: string, taken?: () => void): void;
  /** Writes lines of this program below the output of a session that has ended. */
  say(lines: string): void;
  /** Draws what the session has written to an earlier page. */
  replay(output: LastOutput): void;
  /** Makes the terminal ready for another session, below everything that this one has written. */
  leave(): void;
  /** Tells the terminal that the session now takes a size and keys. */
  open(): void;
  /** The line after a session's last words that says how to start another one. */
  retryLine(hasFailed: boolean): string;
}

/**
 * The most events to keep for each session until the answer to the connection says which one is this link's.
 * A start never brings as many.
 */
const MAX_KEPT_EVENTS = 200;

/** A terminal's session on a server. After a loss it can connect again. */
export class SshLink implements TerminalTransport {
  private id = '';
  connecting = false;
  onConnectingChange: ((connecting: boolean) => void) | undefined;
  onAuthFailed: ((refusal: LoginRefusal) => void) | undefined;
  /** Called when the session was lost without anybody ending it, or could not begin. */
  onLost: (() => void) | undefined;
  onReconnect: (() => void) | undefined;
  /** Called when the server stops answering, and when it answers again. */
  onSilenceChange: ((isSilent: boolean) => void) | undefined;
  private connected = false;
  /** The server doesn't answer at the moment. Text that is typed now might reach the shell much later. */
  private isSilent = false;
  private authFailed = false;
  /** The number of the latest connection attempt. Earlier attempts have been given up. */
  private attempt = 0;
  /** Events by the id of their session, kept until this link knows its own id. */
  private readonly keptEvents = new Map<string, SshEvent[]>();
  private takenCharacters = 0;
  private toldSize = '';
  private stopListening = () => {};

  constructor(
    private readonly screen: LinkScreen,
    private readonly firstParams: HostAccess,
    private readonly serverKey: string,
    private readonly onStatus: (status: number) => void,
  ) {}

  isReady(): boolean {
    return this.id !== '' && this.connected && !this.isSilent;
  }

  /**
   * After a refused login, Enter starts nothing: the person corrects the login first, and saving it starts
   * the session.
   */
  isOpening(): boolean {
    return this.connecting || this.authFailed || this.isSilent;
  }

  isStarting(): boolean {
    return this.connecting;
  }

  getSessionId(): string {
    return this.id;
  }

  async lineKeys(): Promise<'idle' | 'unknown'> {
    const answer = await window.ssh.activity(this.id);
    return answer.ok && answer.data?.isIdle ? 'idle' : 'unknown';
  }

  async takesLinesAsText(): Promise<boolean> {
    const answer = await window.ssh.activity(this.id);
    return answer.ok && answer.data?.takesLinesAsText === true;
  }

  async findWork(): Promise<string[]> {
    const { id } = this;
    // A session that this page is still taking over counts, too: it may have been running programs for long.
    if (!id || !(this.connected || this.connecting)) return [];
    const name = useTerminalStore().findServer(this.serverKey)?.name ?? '';
    const answer = await window.ssh.activity(id);
    if (!answer.ok || !answer.data) return [t('extra.ending.unknown', { name })];
    const { programs } = answer.data;
    return programs.length > 0 ? [t('extra.ending.programs', { name, programs: programs.join(', ') })] : [];
  }

  /** Makes one connection attempt; true when a session has an id, though its handshake may still fail. */
  async connect(): Promise<boolean> {
    if (this.connecting) return false;
    this.attempt += 1;
    const { attempt } = this;
    this.setConnecting(true);
    this.connected = false;
    this.authFailed = false;
    this.stopListening();
    this.stopListening = window.ssh_callbacks.on((event) => this.receive(event));
    this.onStatus(sshStatus.CONNECTING);
    const answer = await this.open();
    if (attempt !== this.attempt) {
      if (answer.id) void window.ssh.disconnect(answer.id);
      return false;
    }
    const kept = this.keptEvents.get(answer.id) ?? [];
    this.keptEvents.clear();
    if (!answer.id) {
      this.authFailed = answer.isKeyLocked;
      this.end(`${answer.error}\r\n`);
      if (this.authFailed) this.onAuthFailed?.({ reason: answer.error, isKeyLocked: true });
      else this.onLost?.();
      return false;
    }
    this.id = answer.id;
    for (const event of kept) this.receive(event);
    return true;
  }

  /** Takes over a session that was left running by an earlier page; false when it is gone for good. */
  async resume(id: string): Promise<boolean> {
    this.attempt += 1;
    const { attempt } = this;
    this.id = id;
    this.setConnecting(true);
    this.stopListening = window.ssh_callbacks.on((event) => this.receive(event));
    const { ok } = await window.ssh.resume(id);
    if (attempt !== this.attempt) return true;
    this.setConnecting(false);
    if (ok) return true;
    this.id = '';
    this.stopListening();
    return false;
  }

  async reconnect(): Promise<void> {
    const store = useTerminalStore();
    const server = store.serverList.find(({ key }) => key === this.serverKey);
    // The server's page comes to the front only if the person asked for the connection, not when it comes
    // back by itself.
    if (server && isAwaited()) store.activateServerConnection(server.id);
    this.leave();
    this.onReconnect?.();
    await this.connect();
  }

  async input(text: string): Promise<void> {
    if (!this.isReady()) return;
    this.setConnecting(false);
    const answer = await window.ssh.input(this.id, text);
    if (!answer.ok && answer.code === NO_ANSWER) showErrorToast(answer.error);
  }

  async resize({ rows, cols, width, height }: TerminalSize): Promise<void> {
    const { id } = this;
    const size = [id, rows, cols, width, height].join();
    if (!id || size === this.toldSize) return;
    this.toldSize = size;
    const { ok } = await window.ssh.setWindow(id, rows, cols, width, height);
    // If the session wasn't ready for the size, the next call sends it again.
    if (!ok && this.toldSize === size) this.toldSize = '';
  }

  async disconnect(): Promise<void> {
    this.leave();
    this.screen.write(this.screen.retryLine(false));
  }

  /** Ends the session, or gives up the attempt to open one. */
  private leave(): void {
    const { id } = this;
    this.attempt += 1;
    this.id = '';
    this.connected = false;
    this.keptEvents.clear();
    this.stopListening();
    this.setSilent(false);
    this.setConnecting(false);
    this.onStatus(sshStatus.CONNECTING);
    this.screen.leave();
    if (id) void window.ssh.disconnect(id);
  }

  private async open(): Promise<{ id: string; error: string; isKeyLocked: boolean }> {
    const server = useTerminalStore().serverList.find(({ key }) => key === this.serverKey);
    const answer = await window.ssh.connection(
      server ? await currentAccess(server) : { ...this.firstParams },
    );
    if (answer.ok) return { id: answer.data, error: '', isKeyLocked: false };
    return { id: '', error: answer.error, isKeyLocked: answer.code === SSH_KEY_LOCKED };
  }

  private receive(event: SshEvent): void {
    if (this.id === '') {
      if (this.connecting) this.keep(event);
    } else if (event.termId === this.id) {
      if (event.type === 'data') this.receiveOutput(event.message);
      else if (event.type === 'status') this.receiveStatus(event);
      else if (event.type === 'replay') this.screen.replay({ ...event, data: event.message });
      else this.receiveTrace(event.message);
    }
  }

  /**
   * Keeps an event of any session, since each may turn out to be this link's. Every session has its own
   * limit, so that none can crowd out another.
   */
  private keep(event: SshEvent): void {
    const events = this.keptEvents.get(event.termId) ?? [];
    if (events.length < MAX_KEPT_EVENTS) events.push(event);
    this.keptEvents.set(event.termId, events);
  }

  private receiveOutput(text: string): void {
    const { id } = this;
    this.connected = true;
    this.onStatus(sshStatus.CONNECTED);
    this.screen.write(text, () => {
      if (id !== this.id) return;
      this.setConnecting(false);
      // Blocks of output that were drawn together are acknowledged by one call.
      if (this.takenCharacters === 0) queueMicrotask(() => this.acknowledge());
      this.takenCharacters += text.length;
    });
  }

  private acknowledge(): void {
    void window.ssh.acknowledgeOutput(this.id, this.takenCharacters);
    this.takenCharacters = 0;
  }

  private receiveTrace(line: string): void {
    if (line.includes('Sending DISCONNECT')) this.end();
  }

  private receiveStatus(event: SshStatusEvent): void {
    this.onStatus(event.status);
    this.setSilent(event.status === sshStatus.SILENT);
    if (event.status === sshStatus.CONNECTING || this.isSilent) return;
    if (event.status === sshStatus.CONNECTED) {
      this.connected = true;
      this.screen.open();
      return;
    }
    const refused = isAuthFailurePayload(event) && !this.authFailed;
    this.authFailed ||= refused;
    const hasFailed = event.status !== sshStatus.CHANNEL_DISCONNECTED;
    this.end(refused ? `${event.message}${t('extra.terminal.authFailed')}\r\n` : event.message, hasFailed);
    if (refused) this.onAuthFailed?.({ reason: event.message, isKeyLocked: false });
    else if (hasFailed && !this.authFailed) this.onLost?.();
  }

  /** To be called when the session has ended by itself or never began. */
  private end(reason = '', hasFailed = true): void {
    const wasAlive = this.connected || this.connecting;
    this.connected = false;
    this.setConnecting(false);
    this.onStatus(sshStatus.DISCONNECTED);
    this.screen.say(wasAlive && !this.authFailed ? reason + this.screen.retryLine(hasFailed) : reason);
  }

  private setSilent(isSilent: boolean): void {
    if (isSilent === this.isSilent) return;
    this.isSilent = isSilent;
    this.onSilenceChange?.(isSilent);
  }

  private setConnecting(connecting: boolean): void {
    if (connecting === this.connecting) return;
    this.connecting = connecting;
    this.onConnectingChange?.(connecting);
  }
}
