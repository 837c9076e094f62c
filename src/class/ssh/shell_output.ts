import { StringDecoder } from 'node:string_decoder';
import type { ClientChannel } from 'ssh2';

/** With this many characters on their way, the page would fall behind and answer keys late. */
const PAUSE_ABOVE = 1024 * 1024;
/** Goes on before the page has run out of work. */
const RESUME_BELOW = 256 * 1024;

/** Hands on what a shell prints, and rests while the page has more than enough. Nothing is dropped. */
export class ShellOutput {
  private readonly decoder = new StringDecoder('utf8');
  private unacknowledged = 0;

  constructor(
    private readonly channel: ClientChannel,
    private readonly send: (text: string) => void,
  ) {
    const forward = (block: Buffer) => this.forward(block);
    channel.on('data', forward);
    // Unread, it would use up the channel's window in time.
    channel.stderr.on('data', forward);
  }

  /** The page has shown so many more characters. */
  acknowledge(characters: number): void {
    this.unacknowledged = Math.max(0, this.unacknowledged - characters);
    if (this.unacknowledged < RESUME_BELOW && this.channel.isPaused()) this.channel.resume();
  }

  /** Calls back once everything that has arrived is handed on. */
  whenDrained(callback: () => void): void {
    if (this.channel.readableLength === 0) callback();
    else this.channel.once('end', callback);
  }

  private forward(block: Buffer): void {
    const text = this.decoder.write(block);
    if (text === '') return;
    this.unacknowledged += text.length;
    if (this.unacknowledged > PAUSE_ABOVE && !this.channel.isPaused()) this.channel.pause();
    this.send(text);
  }
}
