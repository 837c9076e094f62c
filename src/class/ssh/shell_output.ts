import { StringDecoder } from 'node:string_decoder';
import type { ClientChannel } from 'ssh2';

/** With this many characters on their way, the page would fall behind and answer keys late. */
const PAUSE_ABOVE = 1024 * 1024;
/** Below this the shell's output goes on, before the page has run out of work. */
const RESUME_BELOW = 256 * 1024;
/**
 * Output is gathered for so long. Servers send a flood in tens of thousands of small blocks a second, each of
 * which would cost the page time.
 */
const GATHER_MS = 4;

/**
 * Hands on what a shell prints, and pauses while the page has more than enough to show. Nothing is dropped.
 */
export class ShellOutput {
  private readonly decoder = new StringDecoder('utf8');
  private unacknowledged = 0;
  private waiting = '';
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly channel: ClientChannel,
    private readonly send: (text: string) => void,
  ) {
    const forward = (block: Buffer) => this.forward(block);
    channel.on('data', forward);
    // If nobody read the error output, it would use up the channel's window in time.
    channel.stderr.on('data', forward);
    channel.on('close', () => this.flush());
  }

  /** The page has shown so many more characters. */
  acknowledge(characters: number): void {
    this.unacknowledged = Math.max(0, this.unacknowledged - characters);
    if (this.unacknowledged < RESUME_BELOW && this.channel.isPaused()) this.channel.resume();
  }

  /** Calls back once everything that has arrived is handed on. */
  whenDrained(callback: () => void): void {
    const finish = () => {
      this.flush();
      callback();
    };
    if (this.channel.readableLength === 0) finish();
    else this.channel.once('end', finish);
  }

  private forward(block: Buffer): void {
    const text = this.decoder.write(block);
    if (text === '') return;
    this.unacknowledged += text.length;
    if (this.unacknowledged > PAUSE_ABOVE && !this.channel.isPaused()) this.channel.pause();
    this.waiting += text;
    // The first block, such as a typed character's echo, leaves at once.
    if (!this.timer) this.flush();
  }

  private flush(): void {
    const { waiting } = this;
    this.waiting = '';
    this.timer = undefined;
    if (waiting === '') return;
    this.send(waiting);
    this.timer = setTimeout(() => this.flush(), GATHER_MS);
  }
}
