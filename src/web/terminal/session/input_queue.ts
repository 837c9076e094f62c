/** Types by itself, and nothing else does until it is done. */
interface Command {
  kind: 'command';
  isAtWork: boolean;
  begin(): void;
  callOff(): void;
}

type Piece =
  | { kind: 'text'; text: string }
  /** Keeps the place of pasted text that has yet to come. */
  | { kind: 'paste' }
  | Command;

/** Keys, pastes and commands on their way to a shell, which gets them in the order in which a person gave them. */
export class InputQueue {
  private pieces: Piece[] = [];

  constructor(
    private readonly isListening: () => boolean,
    private readonly send: (text: string) => void,
  ) {}

  get isEmpty(): boolean {
    return this.pieces.length === 0;
  }

  add(text: string): void {
    this.pieces.push({ kind: 'text', text });
    this.advance();
  }

  /** What is added from now on waits for the text that `fillPaste` gives, until `closePaste`. */
  openPaste(): void {
    this.pieces.push({ kind: 'paste' });
  }

  fillPaste(text: string): void {
    this.pieces.splice(this.pastePlace(), 0, { kind: 'text', text });
    this.advance();
  }

  /** What stands behind a paste that has failed was typed for a line that holds it, and goes with it. */
  closePaste(hasFailed: boolean): void {
    const place = this.pastePlace();
    if (hasFailed) this.dropFrom(place);
    else this.pieces.splice(place, 1);
    this.advance();
  }

  /** Gives what `work` does, or undefined when it was called off before its turn. */
  addCommand<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    return new Promise((done, fail) => {
      const stop = new AbortController();
      const command: Command = {
        kind: 'command',
        isAtWork: false,
        begin: () => {
          command.isAtWork = true;
          const end = () => {
            this.pieces.splice(this.pieces.indexOf(command), 1);
            this.advance();
          };
          work(stop.signal).finally(end).then(done, fail);
        },
        callOff() {
          stop.abort();
          if (!command.isAtWork) done(undefined);
        },
      };
      this.pieces.push(command);
      this.advance();
    });
  }

  /** Takes out everything, or all from that place on. */
  dropFrom(place = 0): void {
    const dropped = this.pieces.splice(place);
    for (const piece of dropped) if (piece.kind === 'command') piece.callOff();
    // It may still type before it hears that.
    this.pieces.push(...dropped.filter((piece) => piece.kind === 'command' && piece.isAtWork));
  }

  /** Sends all whose turn has come. */
  advance(): void {
    for (let [first] = this.pieces; first && this.mayGo(first); [first] = this.pieces) {
      if (first.kind === 'command') first.begin();
      else this.pieces.shift();
      if (first.kind === 'text') this.send(first.text);
    }
  }

  /** Whether the first of all pieces may. */
  private mayGo(piece: Piece): boolean {
    if (!this.isListening()) return false;
    return piece.kind === 'command' ? !piece.isAtWork : piece.kind === 'text';
  }

  private pastePlace(): number {
    return this.pieces.findIndex(({ kind }) => kind === 'paste');
  }
}
