import { GLANCE } from '../../focus/glance';
import { INTERRUPT } from './command_input';
import { InputQueue } from './input_queue';
import { PasteBurst } from './paste_burst';
import type { TerminalTransport } from './transport';

/** In milliseconds. The pause before an Enter that does more than end a line. */
const LOOK = 2000;
/** A shell that shows no prompt by then listens all the same. */
const SILENT_START = 1000;

const ENTER = '\r';
/** Enter, an interrupt and the end of input leave nothing at the prompt that a next key would belong to. */
const LINE_ENDS = [ENTER, INTERRUPT, '\x04'];
const ESCAPE = '\x1b';
/** With these vi takes keys for text again. Behind `r` it takes a single one. */
const INSERTS = /^[AaCcIiRSs]$/;
/** Behind an escape: what the emulator itself answers to a program, which may wait for it before it goes on. */
const ANSWER = /^(?:[P\]].|\[[?>=]?[\d;]*(?:[cnRtIO]|\$y)$)/;
/** In place of a prompt: a new password is wanted, or a yes. */
const QUESTION = /[:：?？]$|[[(（](?:y|yes)\/(?:n|no)\b[^\])）]*[\])）]$/i;

/** Whether a program waits there for an answer, and would take a command for one. */
export const isQuestion = (line: string): boolean => QUESTION.test(line.trimEnd());

const whenAborted = (signal: AbortSignal) =>
  new Promise<false>((stop) => signal.addEventListener('abort', () => stop(false), { once: true }));

/** When a terminal was closed in mid-line: what is typed on comes to the next one, and isn't meant for it. */
let brokenOffAt = Number.NEGATIVE_INFINITY;

/** Something is missing in a line, which nothing that is typed on may complete. */
interface Gap {
  since: number;
  /** Only another paste may take the place of one. */
  lacks: 'keys' | 'paste';
}

/** The form in which a session takes a text, which depends on the program that reads there. */
export interface TextForms {
  /** Empty when the person has looked at the text and said no. */
  pasted(text: string): Promise<string>;
  typed(text: string): string;
  /** Where a text may be misread as it was typed: what mends that, once it shows; empty if it was read well. */
  mended(text: string): Promise<string> | undefined;
}

/**
 * What is on its way from the keys to a session. None of it reaches a shell that it wasn't typed for, nor one that
 * lacks what was to stand before it.
 */
export class TerminalInput {
  /** What leaves together, at the end of this turn. */
  private outgoing = '';
  /** A shell listens. */
  private hasBegun = false;
  private readonly queue = new InputQueue(
    () => this.hasBegun,
    (text) => this.sendTyped(text),
  );
  /** The last key was an Escape by itself. */
  followsEscape = false;
  /** A line editor that works like vi may take keys for commands, and would take the marks of a paste for some, too. */
  private takesCommands = false;
  private startTimer: number | undefined;
  private typedAt = Number.NEGATIVE_INFINITY;
  /** Something that was typed stands at the prompt, as far as can be known here. */
  private isMidLine = false;
  /** The line has lost keys or a paste, or a question has come in place of a shell. */
  private gap: Gap | undefined;
  /** The emulator draws what a program has asked long ago. */
  ignoresAnswers = false;
  private readonly pastes = new PasteBurst((given) => this.pasteInTurn(given ?? this.readClipboard()));

  constructor(
    private readonly transport: TerminalTransport,
    /** Empty when there is no text, or none to be had. */
    private readonly readClipboard: () => Promise<string>,
    private readonly forms: TextForms,
  ) {}

  /** Takes everything that the emulator sends: keys, and answers to a program's queries. */
  type(text: string): void {
    if (text.startsWith(ESCAPE) && ANSWER.test(text.slice(1))) {
      if (!this.ignoresAnswers) this.post(text);
      return;
    }
    this.followsEscape = text === ESCAPE;
    const pause = this.notePause();
    this.isMidLine = !LINE_ENDS.some((end) => text.endsWith(end));
    this.takesCommands = this.followsEscape || (this.takesCommands && this.isMidLine && !INSERTS.test(text));
    if (!this.isTaken()) {
      if (text !== ENTER || pause < LOOK || this.transport.isOpening()) return;
      // They have seen that the last session is over, and type for the next one.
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
   * Has `work` send a command that must join nothing of the person's: what they type or paste meanwhile comes behind it,
   * and an interrupt or another session calls it off. Undefined when it never had its turn.
   */
  async takeLine<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    this.pastes.end();
    const hasShell = this.hasBegun || this.transport.isReady();
    return hasShell ? this.queue.addWork(work) : undefined;
  }

  /** Goes ahead of all that waits: it is a command's that has the line, or mends what has gone before. */
  send(text: string): void {
    if (this.hasBegun) this.post(text);
  }

  /** True when the given text, or else the clipboard's, went to the session. */
  async paste(given?: string): Promise<boolean> {
    const pause = this.notePause();
    if (!this.isTaken() || (this.gap?.lacks === 'keys' && this.followsGap('', pause))) return false;
    return this.pastes.request(given);
  }

  /** The session takes keys, though it may still be busy with its start. */
  open(): void {
    clearTimeout(this.startTimer);
    // In two steps: after a standstill, what the shell has shown meanwhile comes ahead of the second one.
    this.startTimer = window.setTimeout(() => {
      this.startTimer = window.setTimeout(() => this.begin(), SILENT_START / 2);
    }, SILENT_START / 2);
  }

  /** The session has written, and has its cursor behind this text. */
  see(readLine: () => string): void {
    if (this.hasBegun || !this.transport.isReady()) return;
    const line = readLine().trimEnd();
    // After a whole line the prompt is still to come, or a question.
    if (line === '') return;
    if (isQuestion(line)) this.meetQuestion();
    this.begin();
  }

  /** The connection asks something: what was typed blind may be meant as the answer. */
  forgetEarly(): void {
    if (!this.hasBegun) this.forget();
  }

  /** Another page had the session until now: keys that were typed in between are lost. */
  missKeys(): void {
    this.forget();
    this.typedAt = performance.now();
    this.gap = { since: this.typedAt, lacks: 'keys' };
  }

  /** A key has asked for another session: in a line, or right behind one, it may have been a slip. */
  noteRestartKey(): void {
    const now = performance.now();
    if (this.isMidLine || now - this.typedAt < GLANCE) this.typedAt = now;
  }

  /** The terminal closes, and what is typed next comes to another one. */
  close(): void {
    const now = performance.now();
    if (this.isMidLine && now - this.typedAt < GLANCE) brokenOffAt = now;
    this.drop();
  }

  /** The session is left, or its place is taken by another one, which gets nothing that is typed on for the last. */
  drop(): void {
    clearTimeout(this.startTimer);
    this.outgoing = '';
    this.forget();
    this.hasBegun = false;
    const now = performance.now();
    this.gap = now - this.typedAt < GLANCE ? { since: now, lacks: 'keys' } : undefined;
  }

  /** Takes note of a key or a paste, and gives how long the last one is ago. */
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

  /** False when no session takes a key or a paste: should it take the next ones, this one would be missing in their line. */
  private isTaken(): boolean {
    if (this.transport.isReady() || this.transport.isStarting()) return true;
    this.forget();
    this.gap = { since: performance.now(), lacks: 'keys' };
    return false;
  }

  /** Nothing of what still waits reaches any shell. */
  private forget(): void {
    this.pastes.cancel();
    this.queue.drop();
  }

  /** The clipboard is read at once, and the session looked at when the text has its turn. */
  private async pasteInTurn(asked: string | Promise<string>): Promise<boolean> {
    // If the line lacks anything, it is a paste, and this one takes its place.
    this.gap = undefined;
    const isPasted = await this.queue.addWork((signal) =>
      Promise.race([this.insert(asked, signal), whenAborted(signal)]),
    );
    return isPasted ?? false;
  }

  /** What was typed on for a line that lacks its paste goes with it. */
  private async insert(asked: string | Promise<string>, signal: AbortSignal): Promise<boolean> {
    const copied = await asked;
    const text = copied && !signal.aborted ? await this.forms.pasted(copied) : '';
    if (signal.aborted) return false;
    const isSent = text !== '' && this.transport.isReady();
    if (isSent) this.send(text);
    else this.queue.dropWaiting();
    // Whoever has said no knows that the text isn't there.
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

  /** What was typed for a shell is no answer, nor is what the person goes on to type before they have looked. */
  private meetQuestion(): void {
    if (!this.queue.isEmpty) this.gap = { since: performance.now(), lacks: 'keys' };
    this.forget();
  }

  /** Typed on after that without a look; or an Enter that would run the line as it is. */
  private followsGap(text: string, pause: number): boolean {
    if (!this.gap) return false;
    const sinceNews = performance.now() - this.gap.since;
    if (Math.min(pause, sinceNews) < (text === ENTER ? LOOK : GLANCE)) return true;
    this.gap = undefined;
    return false;
  }

  private sendTyped(text: string): void {
    if (this.takesCommands) {
      this.send(text);
      return;
    }
    this.send(this.forms.typed(text));
    const mending = this.forms.mended(text);
    if (!mending) return;
    // The next keys belong behind the mended text.
    this.queue.follow(async (signal) => {
      const keys = await Promise.race([mending, whenAborted(signal)]);
      if (keys) this.send(keys);
    });
  }

  private post(text: string): void {
    if (!this.transport.isReady()) return;
    // Not by a timer: behind a key, the browser lets timers wait until it has drawn the next picture.
    if (this.outgoing === '') queueMicrotask(() => this.flush());
    this.outgoing += text;
  }

  private flush(): void {
    const text = this.outgoing;
    this.outgoing = '';
    if (text) void this.transport.input(text);
  }
}
