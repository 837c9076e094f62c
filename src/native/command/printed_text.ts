import type { Readable } from 'node:stream';
import { setTimeout } from 'node:timers/promises';
import { countLines } from '../../common/count_lines';
import type { PrintedNews } from './messages';

type TellPrinted = (printed: Pick<PrintedNews, 'bytes' | 'missingLines'>) => Promise<unknown>;

/** Pause between two pieces of a long output: the program that reads them has all terminals to serve. */
const PAUSE_MS = 250;
const SILENCE_MS = 200;
/** How long a long output is still read after the command is over, when something writes on and on. */
const LAST_WORDS_MS = 3000;

/**
 * One output of a command. At first, more is read only when the program has taken what it was told. Beyond
 * the first `keptBytes`, all is read as it comes, and when it comes faster than it can be told, only the last
 * `keptBytes` are kept.
 */
export class PrintedText {
  private blocks: Buffer[] = [];
  private waitingBytes = 0;
  private toldBytes = 0;
  private missingLines: number | undefined;
  private count = 0;
  private telling: Promise<void> | undefined;
  private readonly ended: Promise<unknown>;

  constructor(
    private readonly source: Readable,
    private readonly tell: TellPrinted,
    private readonly keptBytes = Number.POSITIVE_INFINITY,
  ) {
    this.ended = new Promise((resolve) => source.once('close', resolve));
    source.on('error', () => undefined);
    source.on('data', (block: Buffer) => {
      this.count += 1;
      this.keep(block);
      if (!this.isLong) source.pause();
      this.telling ??= this.tellAll();
    });
  }

  /**
   * To be called when the command and all that it had started are gone. Settles when all output has been
   * told.
   */
  async finish(): Promise<void> {
    await Promise.race([this.ended, this.fallsSilent()]);
    this.source.destroy();
    await this.telling;
  }

  private get isLong(): boolean {
    return this.toldBytes >= this.keptBytes;
  }

  private keep(block: Buffer): void {
    this.blocks.push(block);
    this.waitingBytes += block.length;
    for (let [first] = this.blocks; first && this.waitingBytes - first.length >= this.keptBytes; ) {
      this.blocks.shift();
      this.waitingBytes -= first.length;
      this.missingLines = (this.missingLines ?? 0) + countLines(first);
      [first] = this.blocks;
    }
  }

  private async tellAll(): Promise<void> {
    while (this.blocks.length > 0) {
      const bytes = Buffer.concat(this.blocks).toString('base64');
      const { missingLines } = this;
      this.toldBytes += this.waitingBytes;
      this.blocks = [];
      this.waitingBytes = 0;
      this.missingLines = undefined;
      await this.tell({ bytes, ...(missingLines !== undefined && { missingLines }) });
      this.source.resume();
      if (this.isLong) await setTimeout(PAUSE_MS);
    }
    this.telling = undefined;
  }

  /**
   * The output may never end: a server that was running before can have been handed it, and hold it open for
   * good.
   */
  private async fallsSilent(): Promise<void> {
    const deadline = performance.now() + LAST_WORDS_MS;
    const isLate = () => this.isLong && performance.now() > deadline;
    for (let seen = -1; (this.telling || seen !== this.count) && !isLate(); ) {
      seen = this.count;
      await setTimeout(SILENCE_MS);
    }
  }
}
