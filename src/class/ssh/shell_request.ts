import type { Client, ClientChannel, PseudoTtyOptions, TerminalModes } from 'ssh2';
import { say } from '../../common/say';
import { hasNoRoom, ROOM_LIMIT_MS, ROOM_PAUSE_MS } from './channel_room';
import { placeOf, type SshConnectOptions } from './options';
import { checkRemedy, findRemedy } from './typed_text';

/**
 * OpenSSH in the handshake. Only this server and Dropbear are sent commands of ours. Switches and the like
 * have other names, and understand no commands.
 */
const OPENSSH = /^Remote ident: .SSH-[\d.]+-OpenSSH/;
/** The SSH server of small systems, which takes commands, too. */
const DROPBEAR = /^Remote ident: .SSH-[\d.]+-dropbear/;
const WINDOW: PseudoTtyOptions = {
  term: 'xterm-256color',
  // IUTF8: Backspace takes a whole character also where no line editor is at work. It stands here as a
  // number, because the library drops it when it is given by name.
  modes: [42, 0, 0, 0, 1, 0] as TerminalModes,
};
/** The library's message when the server takes no variable. The server then gives no shell either. */
const VARIABLE_REFUSED = 'Unable to set environment';

/**
 * A command that does what a server does for a shell, greeting included, and sets a locale. It is used where
 * the server takes no variable.
 */
const shellWith = (locale: string) =>
  `exec sh -c '[ -e ~/.hushlogin ] || cat /run/motd.dynamic /etc/motd 2>/dev/null; exec env LC_CTYPE=${locale} "$SHELL" -l'`;

/** Explains why there is no shell: a server that is set up to give this login no terminal only says no. */
const refusalOf = (error: Error) =>
  hasNoRoom(error) || error.message.startsWith('Unable to ')
    ? new Error(say('SHELL_REFUSED', { reason: error.message }))
    : error;

/** Places whose servers have refused a variable since the program was started. */
const refusingPlaces = new Set<string>();

/** `warning` is shown to the person in the terminal. */
export type OnShell = (error: Error | undefined, shell: ClientChannel, warning?: string) => void;

/** Asks a server for a shell in which typed Chinese is safe. */
export class ShellRequest {
  private readonly place: string;
  private isOpenSsh = false;
  /** The server runs commands beside the shell. */
  takesCommands = false;

  constructor(options: SshConnectOptions) {
    this.place = placeOf(options);
  }

  /** Reads a line of the handshake, which alone tells what program the server is. */
  readStep(line: string): void {
    this.isOpenSsh ||= OPENSSH.test(line);
    this.takesCommands ||= this.isOpenSsh || DROPBEAR.test(line);
  }

  /**
   * Asks for the shell. Calls back in the same turn in which the answer arrives, or a shell that ends at once
   * would be missed.
   */
  async send(client: Client, stop: AbortSignal, onShell: OnShell): Promise<void> {
    const remedy = this.isOpenSsh ? await findRemedy(client, this.place, stop) : null;
    const patience = performance.now() + ROOM_LIMIT_MS;
    const request = () => {
      if (stop.aborted) return;
      const locale = remedy?.locale;
      const env = locale && !refusingPlaces.has(this.place) ? { LC_CTYPE: locale } : undefined;
      const opened = (error: Error | undefined, shell: ClientChannel) => {
        if (env && error?.message === VARIABLE_REFUSED) {
          refusingPlaces.add(this.place);
          request();
        } else if (error && hasNoRoom(error) && performance.now() < patience) {
          setTimeout(request, ROOM_PAUSE_MS);
        } else {
          const warning = remedy && !locale ? say('TYPING_UNSAFE', { command: remedy.command }) : undefined;
          onShell(error && refusalOf(error), shell, warning);
          if (!error && this.isOpenSsh) void checkRemedy(client, this.place);
        }
      };
      if (locale && !env) client.exec(shellWith(locale), { pty: WINDOW }, opened);
      else client.shell(WINDOW, { env }, opened);
    };
    request();
  }
}
