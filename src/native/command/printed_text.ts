import type { Readable } from 'node:stream';
import { setTimeout } from 'node:timers/promises';

/** One output of a command. No more is read before what was told of it has been taken. */
export class PrintedText {
  private pieces = 0;
  private isTelling = false;
  private readonly ended: Promise<unknown>;

  constructor(
    private readonly source: Readable,
    tell: (bytes: string) => Promise<unknown>,
  ) {
    this.ended = new Promise((resolve) => source.once('close', resolve));
    source.on('error', () => undefined);
    source.on('data', async (bytes: Buffer) => {
      source.pause();
      this.pieces += 1;
      this.isTelling = true;
      await tell(bytes.toString('base64'));
      this.isTelling = false;
      source.resume();
    });
  }

  /** Settles when all of it has been told. The command and whatever it had started are gone. */
  async finish(): Promise<void> {
    await Promise.race([this.ended, this.fallsSilent()]);
    this.source.destroy();
  }

  /** A server that was running before can have been handed the output, and hold it open for good. */
  private async fallsSilent(): Promise<void> {
    for (let seen = -1; this.isTelling || seen !== this.pieces; ) {
      seen = this.pieces;
      await setTimeout(SILENCE_MS);
    }
  }
}

const SILENCE_MS = 200;
