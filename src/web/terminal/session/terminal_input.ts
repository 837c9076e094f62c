import { GLANCE } from '../../focus/glance';
import { INTERRUPT } from './command_input';
import { InputQueue } from './input_queue';
import { PasteOnce } from './paste_once';
import type { TerminalTransport } from './transport';

/**
 * In milliseconds. After a pause this long, the person has looked at the screen, and an Enter may start a
 * session or run a line that has lost keys.
 */
const LOOK = 2000;
/** In milliseconds. A shell that has shown no prompt by then gets its keys all the same. */
const SILENT_START = 1000;

const ENTER = '\r';
/** After Enter, Ctrl+C or Ctrl+D, the line at the prompt is empty, and the next key begins a new one. */
const LINE_ENDS = [ENTER, INTERRUPT, '\x04'];
const endsLine = (text: string) => LINE_ENDS.some((end) => text.endsWith(end));
/** Ctrl+U, with which a person empties the line. */
const EMPTIES = '\x15';
const ESCAPE = '\x1b';
/**
 * The keys behind an Escape after which keys are text again: vi's commands that insert, except for `r`, which
 * takes a single one. In other modes, `.`, `_` and Backspace bring back or delete a word.
 */
const INSERTS = /^[AaCcIiRSs._\x7f]$/;
const BEYOND_ASCII = /\P{ASCII}/u;
/**
 * What follows the escape in an emulator's answer to a program's query. The program may wait for it, so it
 * isn't queued with the keys.
 */
const ANSWER = /^(?:[P\]].|\[[?>=]?[\d;]*(?:[cnRtIO]|\$y)$)/;
/** The end of a line that asks for an answer, such as a password or a yes, instead of showing a prompt. */
const QUESTION = /[:：?？]$|[[(（](?:y|yes)\/(?:n|no)\b[^\])）]*[\])）]$/i;

/** Whether this line before the cursor asks for an answer. The program would take a command for one. */
export const isQuestion = (line: string): boolean => QUESTION.test(line.trimEnd());

const whenAborted = (signal: AbortSignal) =>
  new Promise<false>((stop) => signal.addEventListener('abort', () => stop(false), { once: true }));

/**
 * When a terminal last closed while the person was typing in it. The keys that follow go to the next
 * terminal, but aren't meant for it.
 */
let brokenOffAt = Number.NEGATIVE_INFINITY;

/**
 * Says that the line at the prompt lacks something that was typed or pasted. Keys that the person goes on
 * typing must not complete such a line.
 */
interface Gap {
  since: number;
  /** A missing paste can be made up for by another paste, missing keys can't. */
  lacks: 'keys' | 'paste';
}

/** Turn a text into the input that a session needs, which depends on the program that reads it. */
export interface TextForms {
  /** The input for a pasted text; empty when the person was asked about it and said no. */
  pasted(text: string): Promise<string>;
  typed(text: string): string;
  /**
   * Finds out whether the shell has misread a typed text. The result is the keys that correct it, empty if it
   * was read well, or undefined where no shell could misread it.
   */
  mended(text: string): Promise<string> | undefined;
}

/**
 * Typed and pasted text on its way to a session. No text reaches a shell that it wasn't typed for, or one in
 * which the text before it is missing.
 */
export class TerminalInput {
  /** Input that is sent together, at the end of this turn of the event loop. */
  private outgoing = '';
  /** The shell is ready for keys. */
  private hasBegun = false;
  private readonly queue = new InputQueue(
    () => this.hasBegun,
    (text) => this.sendTyped(text),
  );
  /** The last thing that was sent is a single Escape. */
  followsEscape = false;
  /**
   * After an Escape, a line editor in vi mode may take keys for commands. It would do the same with the marks
   * of a paste, so text is sent without them.
   */
  private takesCommands = false;
  private startTimer: number | undefined;
  private typedAt = Number.NEGATIVE_INFINITY;
  /** Typed text stands at the prompt, as far as can be known here. */
  private isMidLine = false;
  /** Set when the line has lost keys or a paste, or when a question has appeared instead of a shell. */
  private gap: Gap | undefined;
  /** The emulator is drawing old output. Its answers to queries in that are dropped. */
  ignoresAnswers = false;
  private readonly pastes = new PasteOnce((given) => this.pasteInTurn(given ?? this.readClipboard()));

  constructor(
    private readonly transport: TerminalTransport,
    /** The result is empty when there is no text or it can't be read. */
    private readonly readClipboard: () => Promise<string>,
    private readonly forms: TextForms,
  ) {}

  /** Takes everything that the emulator sends: keys, and answers to programs' queries. */
  type(text: string): void {
    if (text.startsWith(ESCAPE) && ANSWER.test(text.slice(1))) {
      if (!this.ignoresAnswers) this.post(text);
      return;
    }
    const pause = this.notePause();
    this.isMidLine = !endsLine(text) && text !== EMPTIES;
    if (!this.isTaken()) {
      if (text !== ENTER || pause < LOOK || this.transport.isOpening()) return;
      // After this pause, the person has seen that the session is over, and types for the next one.
      this.gap = undefined;
      this.typedAt = Number.NEGATIVE_INFINITY;
      void this.transport.reconnect();
    } else if (text === INTERRUPT) this.interrupt();
    else {
      this.pastes.end();
      if (!this.followsGap(text, pause)) this.queue.addTyped(text);
    }
  }

  /**
   * Runs `work`, which sends a command that must not mix with the person's own input. What they type or paste
   * meanwhile comes after it; an interrupt or another session stops it. The result is undefined when it never
   * had its turn.
   */
  async takeLine<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    this.pastes.end();
    const hasShell = this.hasBegun || this.transport.isReady();
    return hasShell ? this.queue.addWork(work) : undefined;
  }

  /**
   * Sends a text ahead of everything that waits. It is for the command that has the line, and for corrections
   * of earlier text.
   */
  send(text: string): void {
    if (!this.hasBegun || text === '') return;
    this.followsEscape = text === ESCAPE;
    this.takesCommands &&= !endsLine(text);
    this.post(text);
  }

  /** Pastes the given text, or else the clipboard's; true when it went to the session. */
  async paste(given?: string): Promise<boolean> {
    const pause = this.notePause();
    if (!this.isTaken() || (this.gap?.lacks === 'keys' && this.followsGap('', pause))) return false;
    return this.pastes.request(given);
  }

  /** To be called when the session takes keys, though its shell may still be starting. */
  open(): void {
    clearTimeout(this.startTimer);
    // The time is split over two timers. If the page stood still meanwhile, output that has arrived is
    // handled before the second one ends.
    this.startTimer = window.setTimeout(() => {
      this.startTimer = window.setTimeout(() => this.begin(), SILENT_START / 2);
    }, SILENT_START / 2);
  }

  /** To be called when the session has written; `readLine` gives the text before the cursor. */
  see(readLine: () => string): void {
    if (this.hasBegun || !this.transport.isReady()) return;
    const line = readLine().trimEnd();
    // After a complete line, a prompt or a question is still to come.
    if (line === '') return;
    if (isQuestion(line)) this.meetQuestion();
    this.begin();
  }

  /**
   * Drops what was typed before the shell was ready. To be called when the connection asks something, since
   * the typed text could be taken for the answer.
   */
  forgetEarly(): void {
    if (!this.hasBegun) this.forget();
  }

  /** To be called when the session comes from another page: keys that were typed in between are lost. */
  missKeys(): void {
    this.forget();
    this.typedAt = performance.now();
    this.gap = { since: this.typedAt, lacks: 'keys' };
  }

  /**
   * To be called when a shortcut asks for another session. If the person was typing, it may have been a slip,
   * and their next keys aren't meant for the new session.
   */
  noteRestartKey(): void {
    const now = performance.now();
    if (this.isMidLine || now - this.typedAt < GLANCE) this.typedAt = now;
  }

  /** To be called when the terminal closes: the person's next keys go to another one. */
  close(): void {
    const now = performance.now();
    if (this.isMidLine && now - this.typedAt < GLANCE) brokenOffAt = now;
    this.drop();
  }

  /**
   * To be called when the session ends or another one takes its place. The new one gets nothing that the
   * person still types for the old one.
   */
  drop(): void {
    clearTimeout(this.startTimer);
    this.outgoing = '';
    this.forget();
    this.hasBegun = false;
    this.followsEscape = false;
    this.takesCommands = false;
    const now = performance.now();
    this.gap = now - this.typedAt < GLANCE ? { since: now, lacks: 'keys' } : undefined;
  }

  /** Notes the time of a key or a paste, and returns how many milliseconds ago the last one was. */
  private notePause(): number {
    if (brokenOffAt > this.typedAt) {
      this.gap = { since: brokenOffAt, lacks: 'keys' };
      this.typedAt = brokenOffAt;
    }
    brokenOffAt = Number.NEGATIVE_INFINITY;
    const now = performance.now();
    const pause = now - this.typedAt;
    this.typedAt = now;
    return pause;
  }

  /**
   * Whether a session takes a key or a paste. If not, the line has a gap from now on: should a session take
   * the next keys, this one would be missing among them.
   */
  private isTaken(): boolean {
    if (this.transport.isReady() || this.transport.isStarting()) return true;
    this.forget();
    this.gap = { since: performance.now(), lacks: 'keys' };
    return false;
  }

  /** Drops everything that still waits. */
  private forget(): void {
    this.pastes.cancel();
    this.queue.drop();
  }

  /**
   * Pastes a text when its turn has come. The clipboard is read before that, at the moment of the request.
   */
  private async pasteInTurn(asked: string | Promise<string>): Promise<boolean> {
    // A gap that is left at this point comes from a missing paste, and this paste takes its place.
    this.gap = undefined;
    const isPasted = await this.queue.addWork((signal) =>
      Promise.race([this.insert(asked, signal), whenAborted(signal)]),
    );
    return isPasted ?? false;
  }

  /** Sends a pasted text. If there is none to send, the keys that were typed after it are dropped, too. */
  private async insert(asked: string | Promise<string>, signal: AbortSignal): Promise<boolean> {
    const copied = await asked;
    const text = copied && !signal.aborted ? await this.forms.pasted(copied) : '';
    if (signal.aborted) return false;
    const isSent = text !== '' && this.transport.isReady();
    if (isSent) this.send(text);
    else this.queue.dropWaiting();
    // A person who has said no to the paste knows that its text is missing.
    const isRefused = text === '' && copied !== '';
    if (!isSent && !isRefused) this.gap = { since: performance.now(), lacks: 'paste' };
    return isSent;
  }

  private interrupt(): void {
    this.forget();
    this.gap = undefined;
    this.send(INTERRUPT);
  }

  private begin(): void {
    if (this.hasBegun || !this.transport.isReady()) return;
    clearTimeout(this.startTimer);
    this.hasBegun = true;
    this.queue.advance();
  }

  /**
   * Handles a question that appears instead of a prompt. Neither what was typed for the shell is an answer to
   * it, nor what the person goes on typing before they have looked.
   */
  private meetQuestion(): void {
    if (!this.queue.isEmpty) this.gap = { since: performance.now(), lacks: 'keys' };
    this.forget();
  }

  /**
   * Whether this text still belongs to a line with a gap: the person went on typing without a look, or would
   * run the incomplete line by an Enter. Such text is dropped.
   */
  private followsGap(text: string, pause: number): boolean {
    if (!this.gap) return false;
    const sinceNews = performance.now() - this.gap.since;
    if (Math.min(pause, sinceNews) < (text === ENTER ? LOOK : GLANCE)) return true;
    this.gap = undefined;
    return false;
  }

  private sendTyped(text: string): void {
    // No command of vi begins with a character beyond ASCII, so right behind the Escape it is text.
    const isText = this.followsEscape && BEYOND_ASCII.test(text);
    if (text === ESCAPE) this.takesCommands = true;
    else if (isText || INSERTS.test(text)) this.takesCommands = false;
    this.send(this.takesCommands ? text : this.forms.typed(text));
    const mending = this.forms.mended(text);
    if (!mending) return;
    // The next keys wait until the text before them has been corrected.
    this.queue.follow(async (signal) => {
      const keys = await Promise.race([mending, whenAborted(signal)]);
      if (keys) this.send(keys);
    });
  }

  private post(text: string): void {
    if (!this.transport.isReady()) return;
    // A microtask and not a timer: after a key, the browser delays timers until it has drawn the next frame.
    if (this.outgoing === '') queueMicrotask(() => this.flush());
    this.outgoing += text;
  }

  private flush(): void {
    const text = this.outgoing;
    this.outgoing = '';
    if (text) void this.transport.input(text);
  }
}
