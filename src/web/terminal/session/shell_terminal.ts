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
import { ByteColumns } from './byte_columns';
import { readClipboard, writeClipboard } from './clipboard';
import { type CommandFate, commandInput, KEY_END, LINE_KEYS, pasteInput, typedInput } from './command_input';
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
import { joinZshRows } from './zsh_rows';

/**
 * In milliseconds. When a shell has written nothing for this long after its new prompt, it takes a command.
 */
const PROMPT_REST = 80;
const PROMPT_LIMIT = 1000;
/**
 * In milliseconds. While a border is dragged, the terminal's size changes often; only the last one counts.
 */
const FIT_DELAY = 100;

/** What other terminals send for Ctrl+/, which this emulator doesn't: it undoes in shells and editors. */
const UNDO = '\x1f';
const isUndo = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key === '/' && ctrlKey && !altKey && !metaKey;

/**
 * A terminal on the page: the emulator in its element, and the session behind it, which runs on a server or
 * on this machine.
 */
export class ShellTerminal {
  private readonly emulator: Terminal;
  private readonly fit = new FitAddon();
  private readonly output: OutputFeed;
  private readonly input: TerminalInput;
  private readonly killed: KilledProgram;
  private readonly isZsh: () => boolean;
  private readonly byteColumns: ByteColumns;
  private fitTimer: number | undefined;
  private destroyed = false;
  /** The person is being asked, or the server, whether the session may end. */
  private isEnding = false;
  private wroteAt = 0;
  /** The last key is held down. However often it repeats, it asks for only one paste or one new session. */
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
    joinZshRows(this.emulator, () => this.mayEditLine() && this.isZsh());
    this.byteColumns = new ByteColumns(this.emulator);
    this.killed = new KilledProgram(this.emulator, this.transport);
    scrollByLines(this.emulator, (keys) => this.sendToProgram(keys));
    keepOwnButtons(this.emulator, element);
    takeInsertedText(this.emulator, element);
    keepCompositionInSight(this.emulator, element);
    this.input = new TerminalInput(this.transport, readClipboard, {
      pasted: (text) => this.preparePaste(text),
      // In zsh, a paste would replace the text that Ctrl+Y brings back. So typed text goes there as keys, and
      // only what zsh has misread is pasted.
      typed: (text) => {
        if (!this.mayEditLine() || !/\P{ASCII}/u.test(text)) return text;
        if (this.isZsh()) return this.endKey() + text;
        for (const part of text.match(/\P{ASCII}+/gu) ?? []) this.byteColumns.notePaste(part);
        return this.endKey() + typedInput(text);
      },
      mended: (text) => (this.mayEditLine() && this.isZsh() ? mendMisread(text, this.emulator) : undefined),
    });
    element.addEventListener('paste', (event) => this.takePaste(event), { capture: true });
    this.emulator.onData((text) => {
      this.killed.noteSent(text);
      this.input.type(text);
    });
    // The emulator sends mouse reports in their old form here. To the right of column 95 they hold bytes that
    // the session can't carry, so those reports are dropped.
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

  /** Writes output of the session. `done` runs once the terminal has taken the text. */
  writeTerminal(text: string, done?: () => void): void {
    if (this.destroyed) return;
    this.output.write(this.byteColumns.correct(text), () => {
      this.wroteAt = performance.now();
      done?.();
      this.input.see(() => textBeforeCursor(this.emulator));
      this.input.send(this.killed.removeClicks());
    });
  }

  /**
   * Writes lines of this program, such as why a session has ended, below the session's output. After a
   * full-screen program, they replace its last lines; the rest stays readable and, since the mouse selects
   * text again, can be copied.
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

  /**
   * Draws earlier output again. Programs' queries in it were answered long ago, so the emulator's new answers
   * are dropped: the shell would take them for typed text.
   */
  replay({ data, rows, cols }: LastOutput): void {
    if (this.destroyed) return;
    this.input.missKeys();
    this.input.ignoresAnswers = true;
    this.emulator.resize(cols, rows);
    this.output.writeWhole(data, () => {
      this.input.ignoresAnswers = false;
      this.input.see(() => textBeforeCursor(this.emulator));
      // A full-screen program draws its screen anew when the size changes, so it gets another size for a
      // moment.
      if (this.emulator.buffer.active.type === 'alternate')
        void this.transport.resize({ rows: rows - 1, cols, width: 0, height: 0 });
      this.resizeTerminal();
    });
  }

  /** To be called when the session has started: it takes a size now, and keys soon. */
  openSession(): void {
    this.resizeTerminal();
    this.input.open();
  }

  /**
   * Drops what was typed before the shell was ready. To be called when the connection asks something, since
   * the typed text could be taken for the answer.
   */
  forgetEarlyInput(): void {
    this.input.forgetEarly();
  }

  /** Drops what was typed for this session, since another one follows. */
  dropInput(): void {
    this.input.drop();
  }

  /** The cursor's line is in the upper half of the screen. */
  get typesAbove(): boolean {
    const { baseY, cursorY, viewportY } = this.emulator.buffer.active;
    return baseY + cursorY - viewportY < this.emulator.rows / 2;
  }

  /** A full-screen program, such as an editor, is running. */
  isFullScreen(): boolean {
    return this.emulator.buffer.active.type === 'alternate';
  }

  /** Types a command of one or more lines into an empty line, and enters it. */
  async runCommand(command: string): Promise<CommandFate> {
    const fate = await this.takeLine(async (signal): Promise<CommandFate> => {
      const keys = await this.emptyLine(signal);
      if (!keys) return 'refused';
      const knowsPasting = this.emulator.modes.bracketedPasteMode;
      this.input.send(commandInput(command, knowsPasting));
      this.emulator.scrollToBottom();
      return keys === 'unknown' && !knowsPasting ? 'waiting' : 'running';
    });
    return fate ?? 'refused';
  }

  /**
   * Runs `work`, which types a command, while the person's own keys wait behind it. The result is undefined
   * when `work` never had its turn.
   */
  takeLine<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    return this.input.takeLine(work);
  }

  /**
   * Deletes what stands at the prompt, which would otherwise run with the next command. Returns the keys that
   * did it, or undefined when the signal stopped this, no session takes keys, or a program is asking something
   * there.
   */
  async emptyLine(signal: AbortSignal): Promise<keyof typeof LINE_KEYS | undefined> {
    const isReady = () => !signal.aborted && !this.destroyed && this.transport.isReady();
    if (!isReady()) return undefined;
    const [keys, isEditor] = await Promise.all([this.transport.lineKeys(), this.takesLinesAsText()]);
    if (!isReady() || (keys === 'unknown' && isQuestion(textBeforeCursor(this.emulator)))) return undefined;
    // The keys would delete a line of the text.
    if (!isEditor) this.input.send(LINE_KEYS[keys]);
    if (keys === 'idle') await this.nextPrompt();
    return isReady() ? keys : undefined;
  }

  /** Sends a text as if the person had typed it. */
  type(text: string): void {
    if (text) this.emulator.input(text);
  }

  resizeTerminal(delay = FIT_DELAY): void {
    clearTimeout(this.fitTimer);
    if (!this.destroyed) this.fitTimer = window.setTimeout(() => void this.fitTerminal(), delay);
  }

  /**
   * Fills the element with whole cells and tells the session its new size. Does nothing while the element is
   * hidden.
   */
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

  /** Pastes the clipboard's text; true when it went to the session. */
  pasteData(): Promise<boolean> {
    return this.input.paste();
  }

  get hasSelection(): boolean {
    return this.emulator.hasSelection();
  }

  /**
   * Copies the selected text, without the empty rows below it; false when there was none or the copy failed.
   */
  async copyData(): Promise<boolean> {
    const selection = this.emulator.getSelection();
    if (!selection) return false;
    const text = selection.replace(/[\r\n]+$/, '');
    if (text && !(await writeClipboard(text))) return false;
    this.emulator.clearSelection();
    return text !== '';
  }

  /** Opens a web site, with the selected text at the end of its address. */
  openWithSelection(address: string): void {
    void openOutside(address + encodeURIComponent(this.emulator.getSelection()));
  }

  /**
   * Opens a web site that takes no text in its address. The selected text is on the clipboard, ready to be
   * pasted there.
   */
  async copyAndOpen(address: string): Promise<void> {
    await writeClipboard(this.emulator.getSelection());
    void openOutside(address);
  }

  setTheme(): void {
    this.emulator.options.theme = useTerminalThemeStore().resolvedColors;
  }

  /** Applies the device's font, which also ends a zoom. */
  setFont(refit = true): void {
    const next = terminalFontOptions(useTerminalThemeStore().settings.font);
    const { fontFamily, fontSize } = this.emulator.options;
    if (next.fontFamily === fontFamily && next.fontSize === fontSize) return;
    Object.assign(this.emulator.options, next);
    if (refit) this.resizeTerminal(0);
  }

  /**
   * Clears the terminal. A full-screen program keeps its screen, since it wouldn't draw the missing parts
   * again; if it was killed, the shell gets the terminal back.
   */
  clear(): void {
    if (this.isFullScreen()) void this.killed.takeScreenBack();
    else this.emulator.clear();
  }

  /** Makes the terminal ready for another session, below everything that the last one has written. */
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

  /** Ends the session and keeps the terminal. The Enter key then starts a new session. */
  async endSession(): Promise<void> {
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

  /**
   * Asks whether the running programs may be ended. A second call is refused while the first has no answer
   * yet.
   */
  private async mayEnd(): Promise<boolean> {
    if (this.destroyed || this.isEnding) return false;
    this.isEnding = true;
    const may = await mayEndWork([() => this.transport.findWork()]).finally(() => {
      this.isEnding = false;
    });
    return may && !this.destroyed;
  }

  /**
   * Waits for the prompt after an interrupt. A shell throws away keys that follow an interrupt too closely.
   */
  private async nextPrompt(): Promise<void> {
    const start = performance.now();
    let now = start;
    while (now < start + PROMPT_LIMIT && (this.wroteAt < start || now < this.wroteAt + PROMPT_REST)) {
      await promiseTimeout(PROMPT_REST / 4);
      now = performance.now();
    }
  }

  /**
   * Sends keys to a full-screen program; false when it was killed, and the shell has the terminal back. Text
   * that is typed meanwhile waits, and goes to whichever of the two has the keys then.
   */
  private async sendToProgram(keys: string): Promise<boolean> {
    const isGone = await this.takeLine(async (signal) => {
      const isBack = await this.killed.takeScreenBack();
      if (!isBack && !signal.aborted) this.input.send(keys);
      return isBack;
    });
    return !isGone;
  }

  /** Handles a key before the emulator does; false when the emulator must not handle it. */
  private handleKey(event: KeyboardEvent): boolean {
    this.isKeyHeld = event.type === 'keydown' && event.repeat;
    if (event.isComposing) {
      event.stopPropagation();
      // During a composition, the input method hasn't taken this key. The emulator would send the unfinished
      // text, and the browser would change it.
      if (event.keyCode !== INPUT_METHOD_KEY) event.preventDefault();
      return false;
    }
    if (event.type !== 'keydown') return true;
    // The input method handles this key, and its text comes by another event.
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
    // For text the emulator must wait for the browser's next event, `keypress`: an input method may make `，`
    // of a comma, and only that event tells.
    return !handled && !isText;
  }

  /**
   * Handles pastes that the browser starts by itself: at some keys, and at a press of the middle button,
   * which pastes the selected text.
   */
  private takePaste(event: ClipboardEvent): void {
    event.preventDefault();
    event.stopPropagation();
    const text = event.clipboardData?.getData('text/plain');
    if (text && !this.isKeyHeld) void this.input.paste(text);
  }

  /**
   * Gives the input for a copied text, after a question where that is needed; empty when the person says no.
   */
  private async preparePaste(copied: string): Promise<string> {
    const knowsPasting = () => this.emulator.modes.bracketedPasteMode;
    // When a program asks for an answer, a line end after a single copied line is dropped. A password then
    // needs no question about several lines, which would show it.
    const isAnswer = !knowsPasting() && isQuestion(textBeforeCursor(this.emulator));
    const text = isAnswer ? copied.replace(/^(.*)\r?\n$/, '$1') : copied;
    const isSafe = knowsPasting() || (hasSeveralLines(text) && (await this.takesLinesAsText()));
    if (!(isSafe || (await mayBeTyped(text)))) return '';
    // As after a key, the newest line shows: a person who doesn't see the pasted text would paste it again.
    this.emulator.scrollToBottom();
    if (this.mayEditLine()) this.byteColumns.notePaste(text);
    return this.endKey() + pasteInput(text, knowsPasting());
  }

  /**
   * Whether the keys may go to the line editor of a shell that knows bracketed paste. Full-screen programs
   * know it, too, but may do more with a paste than with keys.
   */
  private mayEditLine(): boolean {
    return this.emulator.modes.bracketedPasteMode && !this.isFullScreen();
  }

  /** What has to stand before a text, so that an Escape before it changes nothing. */
  private endKey(): string {
    return this.input.followsEscape && this.mayEditLine() ? KEY_END : '';
  }

  /** A program that takes lines as text, such as an editor, fills the screen. */
  async takesLinesAsText(): Promise<boolean> {
    return this.isFullScreen() && (await this.transport.takesLinesAsText());
  }

  /** Runs a shortcut; false when its action isn't one of the terminal's. */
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
