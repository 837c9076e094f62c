import { say } from '../../common/say';

/** The answer to the shell's first request: the lines after it would report the session's own traffic. */
const SHELL_STANDS = 'CHANNEL_SUCCESS (r:0)';
/** The library reports this ahead of the reason, which is what a person has to read first. */
const HANGS_UP = 'Sending DISCONNECT';

/** Passes the steps of a handshake on until the shell stands. */
export function handshakeTrace(send: (line: string) => void): (line: string) => void {
  let connected = false;
  return (line) => {
    if (connected) return;
    connected = line.includes(SHELL_STANDS);
    const text = line
      .replace('publickey auth failed', say('PUBLIC_KEY_REFUSED'))
      .replace('password auth failed', say('PASSWORD_REFUSED'));
    if (line.includes(HANGS_UP)) queueMicrotask(() => send(text));
    else send(text);
  };
}
