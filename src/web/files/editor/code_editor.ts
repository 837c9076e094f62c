import ace, { type Ace } from 'ace-builds';
import 'ace-builds/src-noconflict/ext-language_tools';
import 'ace-builds/src-noconflict/ext-prompt';
import 'ace-builds/src-noconflict/ext-searchbox';
import 'ace-builds/src-noconflict/theme-chrome';
import 'ace-builds/src-noconflict/theme-monokai';
import { t } from '../../locales';
import { editorModeOf, loadEditorMode } from './editor_modes';
import { tameSuggestions } from './suggestions';
import { styleOf } from './text_style';
import './code_editor.css';

/** Milliseconds without a key before words are suggested: finding them in a long text takes longer than a key. */
const SUGGEST_AFTER = 150;

interface CodeEditorOptions {
  element: HTMLElement;
  /** The file's path, whose name decides the language. */
  path: string;
  /** What a screen reader calls the text. */
  label: string;
  theme: 'light' | 'dark';
  /** Called when the person has changed the text. */
  onChange(): void;
}

/** The widget in which texts are edited. It takes and gives texts whose lines end with LF. */
export class CodeEditor {
  static async create(options: CodeEditorOptions): Promise<CodeEditor> {
    await loadEditorMode(editorModeOf(options.path));
    nameSearch();
    return new CodeEditor(options);
  }

  private readonly editor: Ace.Editor;
  private path = '';
  /** True while `setText` runs, so that `onChange` isn't called for it. */
  private isLoading = false;

  private constructor({ element, path, label, theme, onChange }: CodeEditorOptions) {
    this.editor = ace.edit(element, {
      useWorker: false,
      theme: themeName(theme),
      newLineMode: 'unix',
      fontFamily: 'var(--font-fixed)',
      fontSize: 14,
      readOnly: true,
      // It would add brackets and tags to those that are typed.
      behavioursEnabled: false,
      showPrintMargin: false,
      highlightSelectedWord: true,
      enableBasicAutocompletion: true,
      enableLiveAutocompletion: true,
      liveAutocompletionDelay: SUGGEST_AFTER,
      enableSnippets: true,
      textInputAriaLabel: label,
    });
    tameSuggestions(this.editor);
    keepFindsInSight(this.editor);
    // The texts aren't checked, so the first two would find no mistake in any of them. By the third, Tab would replace a
    // word such as "if" by lines that nobody has typed. The list of words still offers them.
    for (const name of ['goToNextError', 'goToPreviousError', 'expandSnippet'])
      this.editor.commands.removeCommand(name);
    this.editor.commands.on('afterExec', ({ command }) => {
      // What has come back would be selected, and the next key would replace it.
      if (command.name === 'undo' || command.name === 'redo')
        this.editor.forEachSelection((editor: Ace.Editor) => editor.clearSelection());
    });
    this.setLanguage(path);
    this.editor.on('change', () => {
      if (!this.isLoading) onChange();
    });
  }

  /** Takes over the file's new path and name. */
  async rename(path: string, label: string): Promise<void> {
    this.path = path;
    this.editor.setOption('textInputAriaLabel', label);
    await loadEditorMode(editorModeOf(path));
    // Meanwhile the file may have got another name, or its text may have been closed.
    if (this.path === path && !this.editor.destroyed) this.setLanguage(path);
  }

  private setLanguage(path: string): void {
    this.path = path;
    this.editor.session.setMode(newMode(editorModeOf(path)));
    this.takeStyle();
  }

  /** Makes what is typed from now on look like the text that is there. */
  private takeStyle(): void {
    const { session } = this.editor;
    const { usesTabs, tabSize, commentSign } = styleOf(this.path, this.text);
    session.setUseSoftTabs(!usesTabs);
    session.setTabSize(tabSize);
    if (VARIED.has(editorModeOf(this.path))) session.getMode().lineCommentStart = commentSign;
  }

  get text(): string {
    return this.editor.getValue();
  }

  /** Replaces the whole text, which can't be undone. The same lines stay in sight, and the cursor in its line. */
  setText(text: string): void {
    this.isLoading = true;
    const { session } = this.editor;
    const { row } = this.editor.getCursorPosition();
    const scrollTop = session.getScrollTop();
    // A file may end its lines in different ways. The widget would make them all alike.
    const document = session.getDocument() as Ace.Document & { $split?: (text: string) => string[] };
    document.$split = (whole) => whole.split('\n');
    session.setValue(text);
    delete document.$split;
    this.isLoading = false;
    this.takeStyle();
    this.editor.moveCursorTo(row, 0);
    session.setScrollTop(scrollTop);
  }

  get selection(): string {
    return this.editor.getSelectedText();
  }

  setTheme(theme: 'light' | 'dark'): void {
    this.editor.setTheme(themeName(theme));
  }

  setReadOnly(readOnly: boolean): void {
    this.editor.setReadOnly(readOnly);
  }

  undo(): void {
    this.editor.execCommand('undo');
  }

  redo(): void {
    this.editor.execCommand('redo');
  }

  selectAll(): void {
    this.editor.selectAll();
  }

  /** Puts a text in place of the selection. */
  insert(text: string): void {
    this.editor.execCommand('paste', { text });
  }

  /** Moves the cursor to a place on the screen, unless the text there is selected. */
  goToPoint(x: number, y: number): void {
    const { selection, renderer } = this.editor;
    const { row, column } = renderer.screenToTextCoordinates(x, y);
    if (selection.getAllRanges().some((range) => range.contains(row, column))) return;
    this.editor.exitMultiSelectMode();
    selection.moveTo(row, column);
  }

  /** Whether Escape closes or ends something here, such as the word list, the search or several cursors. */
  get usesEscape(): boolean {
    const { $handlers } = this.editor.keyBinding as unknown as { $handlers: KeyHandler[] };
    return $handlers.some(({ commandKeyBinding }) => commandKeyBinding && 'esc' in commandKeyBinding);
  }

  focus(): void {
    this.editor.focus();
  }

  /** Moves the cursor. Line and column count from 1. */
  goTo(line: number, column: number): void {
    this.editor.gotoLine(line, column - 1, false);
  }

  destroy(): void {
    this.editor.destroy();
    this.editor.container.replaceChildren();
  }
}

interface KeyHandler {
  /** What each key does, by the key's name. */
  commandKeyBinding?: Record<string, unknown>;
}

/** Language modes for files of many kinds, whose comments begin in different ways. */
const VARIED = new Set(['text', 'ini']);

/** Makes a loaded language mode for one editor, which may change it. */
function newMode(name: string): Ace.SyntaxMode {
  const { Mode } = ace.require(`ace/mode/${name}`);
  const mode: Ace.SyntaxMode = new Mode();
  const { getNextLineIndent } = mode;
  // Some modes would begin the next line with the sign of a list or comment, which people type themselves.
  mode.getNextLineIndent = (...line) => /^\s*/.exec(getNextLineIndent.apply(mode, line))?.[0] ?? '';
  return mode;
}

const themeName = (theme: 'light' | 'dark') => (theme === 'dark' ? 'ace/theme/monokai' : 'ace/theme/chrome');

interface SearchBox {
  element: HTMLElement;
  isFocused(): boolean;
}

/** Keeps the search box from covering what it finds. */
function keepFindsInSight(editor: Ace.Editor & { searchBox?: SearchBox }): void {
  const { renderer, session } = editor;
  // This makes room for the box above the first line, as long as it is open.
  const room = new ResizeObserver(([box]) => {
    if (box?.target instanceof HTMLElement) renderer.setScrollMargin(box.target.offsetHeight, 0, 0, 0);
  });
  editor.commands.on('afterExec', () => {
    // The box is there once somebody has searched.
    if (editor.searchBox) room.observe(editor.searchBox.element);
  });
  editor.on('findSearchBox' as 'change', () => {
    if (!editor.searchBox?.isFocused()) return;
    const { row, column } = editor.getCursorPosition();
    const line = session.documentToScreenRow(row, column) * renderer.lineHeight;
    const top = line - editor.searchBox.element.offsetHeight;
    if (session.getScrollTop() > top) session.setScrollTop(top);
  });
}

/** Translates the search box. The widget builds it from these texts when a person first opens it. */
function nameSearch(): void {
  const { defaultEnglishMessages } = ace.require('ace/lib/default_english_messages');
  ace.config.setMessages({
    ...defaultEnglishMessages,
    'search-box.find.placeholder': t('editor.search.find'),
    'search-box.find-all.text': t('editor.search.all'),
    'search-box.replace.placeholder': t('editor.search.replaceWith'),
    'search-box.replace-next.text': t('editor.search.replace'),
    'search-box.replace-all.text': t('editor.search.all'),
    'search-box.toggle-replace.title': t('editor.search.toggleReplace'),
    'search-box.toggle-regexp.title': t('editor.search.regExp'),
    'search-box.toggle-case.title': t('editor.search.matchCase'),
    'search-box.toggle-whole-word.title': t('editor.search.wholeWord'),
    'search-box.toggle-in-selection.title': t('editor.search.inSelection'),
    'search-box.search-counter': t('editor.search.counter'),
    'text-input.aria-label': t('editor.cursorRow'),
  });
}
