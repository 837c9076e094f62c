import type { RunOutput, ToldOutput } from './native_run';

interface OutputLimits {
  /** Most characters of both outputs together. One that takes two code units counts once. */
  maxChars: number;
  maxBytes: number;
  /** When true, output that isn't UTF-8 spoils all of it. Else it gets a mark in its place. */
  strictUtf8: boolean;
}

type Stream = 'stdout' | 'stderr';

/** What a program prints, as far as there is room for it. */
export class ProgramOutput implements RunOutput {
  private truncated = false;
  private outputInvalid = false;
  private readonly texts = { stdout: '', stderr: '' };
  private readonly decoders: Record<Stream, TextDecoder>;
  private charsLeft: number;
  private bytesLeft: number;

  constructor(
    { maxChars, maxBytes, strictUtf8 }: OutputLimits,
    private readonly onText: (stream: Stream, text: string) => void = () => undefined,
  ) {
    this.charsLeft = maxChars;
    this.bytesLeft = maxBytes;
    const decoder = () => new TextDecoder('utf-8', { fatal: strictUtf8, ignoreBOM: true });
    this.decoders = { stdout: decoder(), stderr: decoder() };
  }

  take(): ToldOutput {
    const { texts, truncated, outputInvalid } = this;
    return { ...texts, truncated, outputInvalid };
  }

  get isOpen(): boolean {
    return !this.truncated && !this.outputInvalid;
  }

  add(stream: Stream, bytes: Uint8Array): void {
    if (!this.isOpen) return;
    const fitting = bytes.subarray(0, this.bytesLeft);
    this.bytesLeft -= fitting.length;
    this.decode(stream, fitting, true);
    if (fitting.length < bytes.length) this.truncated = true;
  }

  /** Called when no more output comes. A character that has only begun isn't UTF-8. */
  finish(): void {
    for (const stream of ['stdout', 'stderr'] as const)
      if (this.isOpen) this.decode(stream, undefined, false);
  }

  private decode(stream: Stream, bytes: Uint8Array | undefined, goesOn: boolean): void {
    let decoded: string;
    try {
      decoded = this.decoders[stream].decode(bytes, { stream: goesOn });
    } catch {
      this.outputInvalid = true;
      this.texts.stdout = '';
      this.texts.stderr = '';
      return;
    }
    const text = this.fit(decoded);
    if (text.length < decoded.length) this.truncated = true;
    if (text === '') return;
    this.texts[stream] += text;
    this.onText(stream, text);
  }

  private fit(text: string): string {
    let end = 0;
    while (end < text.length && this.charsLeft > 0) {
      end += (text.codePointAt(end) ?? 0) > 0xffff ? 2 : 1;
      this.charsLeft -= 1;
    }
    return text.slice(0, end);
  }
}
