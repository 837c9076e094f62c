import { promiseTimeout } from '@vueuse/core';
import { FitAddon } from '@xterm/addon-fit';
import type { Terminal } from '@xterm/xterm';
import { MAX_FONT_SIZE, MIN_FONT_SIZE } from '../../../rules/terminal_theme';
import { openOutside } from '../../calls';
import { mayEndWork } from '../../ending_work';
import { whenReady } from '../../focus/awaited';
import { resolveShortcut } from '../../shortcut_resolver';
import { terminalFontOptions } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import { INPUT_METHOD_KEY } from '../../widgets/key_events';
import { readClipboard, writeClipboard } from './clipboard';
import { commandInput, INTERRUPT, LINE_KEYS, pasteInput, typedInput } from './command_input';
import { keepCompositionInSight } from './composition_place';
import { CursorBlink } from './cursor_blink';
import { textBeforeCursor } from './cursor_line';
import { drawOnlyInSight } from './draw_in_sight';
import { drawEmojiSequencesInPlace } from './emoji_sequences';
import { createTerminalEmulator } from './emulator';
import { freshStart } from './fresh_start';
import { takeInsertedText } from './inserted_text';
import { KilledProgram } from './killed_program';
import { mendMisread } from './misread_text';
import { OutputFeed } from './output_feed';
import { keepOwnButtons } from './own_buttons';
import { hasSeveralLines, mayBeTyped } from './paste_question';
import { keepReversedTextReadable } from './reversed_text';
import { selectAll } from './select_all';
import { isQuestion, TerminalInput } from './terminal_input';
import type { LastOutput, TerminalTransport } from './transport';
import { scrollByLines } from './wheel_lines';
import { joinWrappedWords } from './wrapped_words';
import { watchForZsh } from './zsh_prompt';

/** In milliseconds. A shell that has shown its prompt anew is silent for so long, and takes a command. */
const PROMPT_REST = 80;
const PROMPT_LIMIT = 1000;
/** A dragged border asks for many sizes; the one that stays counts. */
const FIT_DELAY = 100;

/** What Ctrl+/ sends in every terminal but this emulator: it undoes in shells and editors. */
const UNDO = '\x1f';
const isUndo = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key === '/' && ctrlKey && !altKey && !metaKey;

/**
 * One terminal on the page: the emulator in its element and, behind it, the shell that its owner connects, on a
 * server or here.
 */
export class ShellTerminal {
  private readonly emulator: Terminal;
  private readonly fit = new FitAddon();
  private readonly output: OutputFeed;
  private readonly input: TerminalInput;
  private readonly killed: KilledProgram;
  private readonly isZsh: () => boolean;
  private fitTimer: number | undefined;
  private destroyed = false;
  /** Whether the session may end is being found out. */
  private isEnding = false;
  private wroteAt = 0;
  /** The last key is held down. It still asks for one paste, or one other session. */
  private isKeyHeld = false;

  constructor(
    private readonly element: HTMLElement,
    private readonly transport: TerminalTransport,
  ) {
    this.emulator = createTerminalEmulator(useTerminalThemeStore().settings.font);
    this.output = new OutputFeed(this.emulator);
    this.emulator.loadAddon(this.fit);
    this.emulator.open(element);
    drawOnlyInSight(this.emulator);
    keepReversedTextReadable(this.emulator);
    this.emulator.loadAddon(new CursorBlink());
    drawEmojiSequencesInPlace(this.emulator);
    joinWrappedWords(this.emulator);
    this.isZsh = watchForZsh(this.emulator);
    this.killed = new KilledProgram(this.emulator, this.transport);
    scrollByLines(this.emulator, (keys) => this.sendToProgram(keys));
    keepOwnButtons(this.emulator, element);
    takeInsertedText(this.emulator, element);
    keepCompositionInSight(this.emulator, element);
    this.input = new TerminalInput(this.transport, readClipboard, {
      pasted: (text) => this.preparePaste(text),
      // For zsh a paste would take the place of what Ctrl+Y brings back. There, only what was misread is pasted.
      typed: (text) => (this.mayEditLine() && !this.isZsh() ? typedInput(text) : text),
      mended: (text) => (this.mayEditLine() && this.isZsh() ? mendMisread(text, this.emulator) : undefined),
    });
    element.addEventListener('paste', (event) => this.takePaste(event), { capture: true });
    this.emulator.onData((text) => {
      this.killed.noteSent(text);
      this.input.type(text);
    });
    // The old form of the mouse's reports. Right of column 95 it holds bytes that would not arrive as such.
    this.emulator.onBinary((bytes) => {
      if (/^\p{ASCII}*$/u.test(bytes)) this.input.type(bytes);
    });
    this.emulator.attachCustomKeyEventHandler((event) => this.handleKey(event));
    this.resizeTerminal();
  }

  get id(): string {
    return this.transport.getSessionId();
  }

  /** Starts a new session in the same terminal, if the last one may end. */
  async reconnect(): Promise<void> {
    if (!(await whenReady(this.mayEnd()))) return;
    this.input.drop();
    await this.transport.reconnect();
  }

  /** `done` runs once the terminal has taken the text. */
  writeTerminal(text: string, done?: () => void): void {
    if (this.destroyed) return;
    this.output.write(text, () => {
      this.wroteAt = performance.now();
      done?.();
      this.input.see(() => textBeforeCursor(this.emulator));
      this.input.send(this.killed.removeClicks());
    });
  }

  /**
   * Writes whole lines that are not the session's: below its output, or over the last lines of a full-screen
   * program, of which everything else stays to be read and, now that the mouse selects again, copied.
   */
  say(lines: string): void {
    if (this.destroyed) return;
    this.output.writeBelow(() => {
      const { rows, buffer } = this.emulator;
      const top = rows - lines.split('\n').length + 1;
      const newLine = buffer.normal.cursorX > 0 ? '\r\n' : '';
      const place = buffer.active.type === 'alternate' ? `\x1b[${top}H\x1b[J` : newLine;
      return `\x1b[!p\x1b[?1000l${place}${lines}`;
    });
  }

  /** What the emulator answers to it was answered long ago, and would be typed into the shell. */
  replay({ data, rows, cols }: LastOutput): void {
    if (this.destroyed) return;
    this.input.missKeys();
    this.input.ignoresAnswers = true;
    this.emulator.resize(cols, rows);
    this.output.writeWhole(data, () => {
      this.input.ignoresAnswers = false;
      this.input.see(() => textBeforeCursor(this.emulator));
      // A program with a screen of its own draws it anew when that changes its size.
      if (this.emulator.buffer.active.type === 'alternate')
        void this.transport.resize({ rows: rows - 1, cols, width: 0, height: 0 });
      this.resizeTerminal();
    });
  }

  /** The session takes a size now, and soon keys. */
  openSession(): void {
    this.resizeTerminal();
    this.input.open();
  }

  /** The connection asks something, and what was typed for its shell may be meant as the answer. */
  forgetEarlyInput(): void {
    this.input.forgetEarly();
  }

  /** What is typed from now on is for another session. */
  dropInput(): void {
    this.input.drop();
  }

  /** The line that the person types in is in the upper half of what shows. */
  get typesAbove(): boolean {
    const { baseY, cursorY, viewportY } = this.emulator.buffer.active;
    return baseY + cursorY - viewportY < this.emulator.rows / 2;
  }

  /** A program has the screen for itself. */
  isFullScreen(): boolean {
    return this.emulator.buffer.active.type === 'alternate';
  }

  /** Types a command of any number of lines and runs it; false when no session takes it. */
  async runCommand(command: string): Promise<boolean> {
    const isSent = await this.takeLine(async (signal) => {
      if (!(await this.emptyLine(signal))) return false;
      this.input.send(commandInput(command, this.emulator.modes.bracketedPasteMode));
      this.emulator.scrollToBottom();
      return true;
    });
    return isSent ?? false;
  }

  /** For `work` that types a command: the person's own keys come behind it. Undefined when its turn never came. */
  takeLine<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    return this.input.takeLine(work);
  }

  /**
   * Takes away what stands at the prompt, or it would run with the next command; false when that was called off, no
   * session takes keys, or a program asks something there.
   */
  async emptyLine(signal: AbortSignal): Promise<boolean> {
    const isReady = () => !signal.aborted && !this.destroyed && this.transport.isReady();
    if (!isReady()) return false;
    const keys = LINE_KEYS[await this.transport.lineKeys()];
    if (!isReady() || (keys === LINE_KEYS.unknown && isQuestion(textBeforeCursor(this.emulator))))
      return false;
    this.input.send(keys);
    if (keys === INTERRUPT) await this.nextPrompt();
    return isReady();
  }

  /** As if the person typed it there. */
  type(text: string): void {
    if (text) this.emulator.input(text);
  }

  resizeTerminal(delay = FIT_DELAY): void {
    clearTimeout(this.fitTimer);
    if (!this.destroyed) this.fitTimer = window.setTimeout(() => void this.fitTerminal(), delay);
  }

  /** Fills the element with whole cells and tells the session; nothing while the element is hidden. */
  async fitTerminal(): Promise<void> {
    clearTimeout(this.fitTimer);
    if (this.destroyed) return;
    const [width, height] = [this.element.clientWidth, this.element.clientHeight];
    const cells = width > 0 && height > 0 && this.fit.proposeDimensions();
    if (!cells) return;
    const { baseY, viewportY } = this.emulator.buffer.active;
    this.emulator.resize(cells.cols, cells.rows);
    if (viewportY === baseY) this.emulator.scrollToBottom();
    await this.transport.resize({ ...cells, width, height });
  }

  getTerminalSize(): { rows: number; cols: number } {
    const { rows, cols } = this.emulator;
    return { rows, cols };
  }

  /** True when the clipboard's text went to the session. */
  pasteData(): Promise<boolean> {
    return this.input.paste();
  }

  get hasSelection(): boolean {
    return this.emulator.hasSelection();
  }

  /** False when nothing is copied. */
  async copyData(): Promise<boolean> {
    const selection = this.emulator.getSelection();
    if (!selection || !(await writeClipboard(selection))) return false;
    this.emulator.clearSelection();
    return true;
  }

  /** Opens a site's address with the selected text at its end. */
  getSelection(address: string): void {
    void openOutside(address + encodeURIComponent(this.emulator.getSelection()));
  }

  /** Opens a site that takes no text in its address; the selection waits on the clipboard. */
  async getSelectionVal(address: string): Promise<void> {
    await writeClipboard(this.emulator.getSelection());
    void openOutside(address);
  }

  setTheme(): void {
    this.emulator.options.theme = useTerminalThemeStore().resolvedColors;
  }

  /** Takes the device's font, which also ends a zoom. */
  setFont(refit = true): void {
    const next = terminalFontOptions(useTerminalThemeStore().settings.font);
    const { fontFamily, fontSize } = this.emulator.options;
    if (next.fontFamily === fontFamily && next.fontSize === fontSize) return;
    Object.assign(this.emulator.options, next);
    if (refit) this.resizeTerminal(0);
  }

  /** A program that has the screen for itself would draw on around what is gone; one that was killed leaves it. */
  clear(): void {
    if (this.isFullScreen()) void this.killed.takeScreenBack();
    else this.emulator.clear();
  }

  /** Makes the terminal ready for another session, below what the last one has left to read. */
  resetSession(): void {
    if (!this.destroyed) this.output.interrupt(freshStart(this.emulator));
  }

  focus(): void {
    this.emulator.focus();
  }

  focusAndScrollToBottom(): void {
    this.emulator.focus();
    this.emulator.scrollToBottom();
  }

  /** Ends the session and keeps the terminal, in which Enter starts another one. */
  async dispose(): Promise<void> {
    if (!(await this.mayEnd())) return;
    clearTimeout(this.fitTimer);
    this.input.drop();
    await this.transport.disconnect();
  }

  async destroy(): Promise<void> {
    if (this.destroyed) return;
    this.destroyed = true;
    clearTimeout(this.fitTimer);
    this.input.close();
    this.emulator.dispose();
    await this.transport.disconnect();
  }

  private readonly actions: Partial<Record<string, () => unknown>> = {
    'session.copy': () => this.copyData(),
    'session.paste': () => !this.isKeyHeld && this.pasteData(),
    'session.selectAll': () => selectAll(this.emulator),
    'session.clear': () => this.clear(),
    'session.reconnect': () => {
      if (this.isKeyHeld) return undefined;
      this.input.noteRestartKey();
      return this.reconnect();
    },
    'view.zoomIn': () => this.adjustFontSize(1),
    'view.zoomOut': () => this.adjustFontSize(-1),
    'view.zoomReset': () => this.resetFontSize(),
    'view.scrollTop': () => this.emulator.scrollToTop(),
    'view.scrollBottom': () => this.emulator.scrollToBottom(),
  };

  /** Asks whether what runs may be ended. False for a second call while the first has no answer. */
  private async mayEnd(): Promise<boolean> {
    if (this.destroyed || this.isEnding) return false;
    this.isEnding = true;
    const may = await mayEndWork([() => this.transport.findWork()]).finally(() => {
      this.isEnding = false;
    });
    return may && !this.destroyed;
  }

  /** What follows an interrupt too closely is thrown away with the line. */
  private async nextPrompt(): Promise<void> {
    const start = performance.now();
    let now = start;
    while (now < start + PROMPT_LIMIT && (this.wroteAt < start || now < this.wroteAt + PROMPT_REST)) {
      await promiseTimeout(PROMPT_REST / 4);
      now = performance.now();
    }
  }

  /** False when the one that has the screen was killed. What is typed meanwhile is meant for where the keys lead. */
  private async sendToProgram(keys: string): Promise<boolean> {
    const isGone = await this.takeLine(async (signal) => {
      const isBack = await this.killed.takeScreenBack();
      if (!isBack && !signal.aborted) this.input.send(keys);
      return isBack;
    });
    return !isGone;
  }

  /** False keeps a key from the emulator. */
  private handleKey(event: KeyboardEvent): boolean {
    this.isKeyHeld = event.type === 'keydown' && event.repeat;
    if (event.isComposing) {
      event.stopPropagation();
      // The input method hasn't taken this one. The emulator would send the half of a text, and the browser change it.
      if (event.keyCode !== INPUT_METHOD_KEY) event.preventDefault();
      return false;
    }
    if (event.type !== 'keydown') return true;
    // What becomes of it is told by the text that comes.
    if (event.keyCode === INPUT_METHOD_KEY) return false;
    const action = resolveShortcut(event, 'terminal.session');
    if (!action && isUndo(event)) {
      event.preventDefault();
      this.emulator.input(UNDO);
      return false;
    }
    const handled =
      action === 'session.interrupt'
        ? this.emulator.hasSelection() && this.runShortcut('session.copy')
        : this.runShortcut(action);
    if (handled) event.preventDefault();
    const isText = event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;
    if (handled || isText) event.stopPropagation();
    // An input method makes `，` of a comma, which only the browser's next event tells. The emulator hears that one, too.
    return !handled && !isText;
  }

  /** The browser pastes by itself at some keys, and at a press of the middle button what is selected. */
  private takePaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain');
    if (text && !this.isKeyHeld) void this.input.paste(text);
  }

  /** Empty when the person has been asked about it and doesn't want it. */
  private async preparePaste(copied: string): Promise<string> {
    const knowsPasting = () => this.emulator.modes.bracketedPasteMode;
    // A password that was copied with its line's end needs no question, which would show it.
    const isAnswer = !knowsPasting() && isQuestion(textBeforeCursor(this.emulator));
    const text = isAnswer ? copied.replace(/^(.*)\r?\n$/, '$1') : copied;
    const isSafe = knowsPasting() || (hasSeveralLines(text) && (await this.takesLinesAsText()));
    if (!(isSafe || (await mayBeTyped(text)))) return '';
    // As with a key: whoever doesn't see what they have pasted pastes once more.
    this.emulator.scrollToBottom();
    return pasteInput(text, knowsPasting(), this.input.followsEscape && !this.isFullScreen());
  }

  /** Whether a shell that knows pasting may read the keys. A full-screen program may do more with a paste than with keys. */
  private mayEditLine(): boolean {
    return this.emulator.modes.bracketedPasteMode && !this.isFullScreen();
  }

  private async takesLinesAsText(): Promise<boolean> {
    return this.isFullScreen() && (await this.transport.takesLinesAsText());
  }

  /** False for an action that is not the terminal's own. */
  private runShortcut(actionId: string): boolean {
    const action = this.actions[actionId];
    if (action) void action();
    return action !== undefined;
  }

  private adjustFontSize(step: number): void {
    const size = (this.emulator.options.fontSize ?? 0) + step;
    this.setFontSize(Math.min(MAX_FONT_SIZE, Math.max(MIN_FONT_SIZE, size)));
  }

  private resetFontSize(): void {
    this.setFontSize(useTerminalThemeStore().settings.font.size);
  }

  private setFontSize(size: number): void {
    if (size === this.emulator.options.fontSize) return;
    this.emulator.options.fontSize = size;
    this.resizeTerminal(0);
  }
}
