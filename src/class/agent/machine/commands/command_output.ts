import { StringDecoder } from 'node:string_decoder';
import { KeptText } from '../../../../common/kept_text';
import type { RunOutput, ToldOutput } from './native_run';

/**
 * What a command has printed since it was last asked for. Of a long output only the beginning and the end are
 * kept, as for commands on servers.
 */
export class CommandOutput implements RunOutput {
  readonly isOpen = true;
  /** Enough bytes for either end of an output, however many its characters take. */
  readonly keptBytes: number;
  private readonly stdout: OneOutput;
  private readonly stderr: OneOutput;

  /** `maxChars` holds for each of the two outputs. */
  constructor(maxChars: number) {
    this.keptBytes = 2 * maxChars;
    this.stdout = new OneOutput(maxChars);
    this.stderr = new OneOutput(maxChars);
  }

  add(stream: 'stdout' | 'stderr', bytes: Buffer, missingLines?: number): void {
    this[stream].add(bytes, missingLines);
  }

  finish(): void {
    this.stdout.finish();
    this.stderr.finish();
  }

  take(): ToldOutput {
    const [stdout, stderr] = [this.stdout.kept.take(), this.stderr.kept.take()];
    const truncated = stdout.isCut || stderr.isCut;
    return { stdout: stdout.text, stderr: stderr.text, truncated, outputInvalid: false };
  }
}

class OneOutput {
  readonly kept: KeptText;
  private readonly decoder = new StringDecoder();

  constructor(maxChars: number) {
    this.kept = new KeptText(maxChars, true);
  }

  add(bytes: Buffer, missingLines?: number): void {
    if (missingLines !== undefined) this.kept.skip(missingLines);
    this.kept.add(this.decoder.write(bytes));
  }

  /** Adds a mark for a character that the output has only begun. */
  finish(): void {
    this.kept.add(this.decoder.end());
  }
}
