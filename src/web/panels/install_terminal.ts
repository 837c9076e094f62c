import type { HostAccess } from '../../types/saved_host';
import { sshStatus } from '../../types/ssh_event';
import { ShellTerminal } from '../terminal/session/shell_terminal';
import { SshLink } from '../terminal/session/ssh_link';
import { type InstallReport, LAST_WORD, lacksRoot, readInstallReport } from './install_report';

/** Milliseconds until a server's shell has shown its greeting and takes commands. */
const GREETING_MS = 2000;
/** How much of the output is kept. The installer's report is far shorter, and stands at the end. */
const KEPT_CHARACTERS = 64 * 1024;

/** A session that installs the panel on a server, in a terminal that takes no keys. */
export class PanelInstallTerminal {
  readonly terminal: ShellTerminal;
  private readonly link: SshLink;
  private output = '';
  private connected = false;
  private ended = false;

  constructor(
    element: HTMLElement,
    access: HostAccess,
    private readonly command: string,
    private readonly onSuccess: (report: InstallReport) => void,
    private readonly onFailure: (reason: { lacksRoot: boolean }) => void,
  ) {
    this.terminal = new ShellTerminal(element, {
      isReady: () => false,
      isOpening: () => true,
      isStarting: () => false,
      getSessionId: () => this.link.getSessionId(),
      lineKeys: () => 'unknown',
      takesLinesAsText: async () => false,
      findWork: () => [],
      input: async () => {},
      resize: (size) => this.link.resize(size),
      reconnect: async () => {},
      disconnect: () => this.link.disconnect(),
    });
    const screen = {
      write: (text: string, taken?: () => void) => this.receive(text, taken),
      say: (lines: string) => this.receive(lines),
      leave() {},
      replay() {},
      open: () => this.terminal.resizeTerminal(),
      retryLine: () => '',
    };
    this.link = new SshLink(screen, access, '', (status) => this.follow(status));
    void this.link.connect();
  }

  /** Whether closing the terminal now would leave half a panel on the server. */
  isInstalling(): boolean {
    return this.connected && !this.ended;
  }

  async interrupt(): Promise<void> {
    await this.link.input('\x03');
  }

  private follow(status: number): void {
    if (status === sshStatus.CONNECTED && !this.connected) {
      this.connected = true;
      setTimeout(() => void this.link.input(this.command), GREETING_MS);
    } else if (status > sshStatus.CONNECTED && status !== sshStatus.SILENT) this.end();
  }

  private receive(text: string, taken?: () => void): void {
    this.output = (this.output + text).slice(-KEPT_CHARACTERS);
    this.terminal.writeTerminal(text, taken);
    if (this.output.includes(LAST_WORD) && readInstallReport(this.output)) this.end();
  }

  /** Ends the session with the installation, whether that has succeeded or not. */
  private end(): void {
    if (this.ended) return;
    this.ended = true;
    const report = readInstallReport(this.output);
    if (report) this.onSuccess(report);
    else this.onFailure({ lacksRoot: lacksRoot(this.output) });
  }
}
