import ace, { type Ace } from 'ace-builds';
import 'ace-builds/src-noconflict/ext-language_tools';
import 'ace-builds/src-noconflict/ext-prompt';
import 'ace-builds/src-noconflict/ext-searchbox';
import 'ace-builds/src-noconflict/theme-chrome';
import 'ace-builds/src-noconflict/theme-monokai';
import { t } from '../../locales';
import { EditorModeTable, loadEditorMode } from './editor_modes';
import './code_editor.css';

/** Milliseconds without a key before words are suggested: finding them in a long text takes longer than a key. */
const SUGGEST_AFTER = 150;

interface CodeEditorOptions {
  element: HTMLElement;
  /** The file's extension, which decides the language. */
  suffix: string;
  /** What a screen reader calls the text. */
  label: string;
  theme: 'light' | 'dark';
  /** Called when the person has changed the text. */
  onChange(): void;
}

/** The widget in which texts are edited. It takes and gives texts whose lines end with LF. */
export class CodeEditor {
  static async create(options: CodeEditorOptions): Promise<CodeEditor> {
    const mode = await modeOf(options.suffix);
    nameSearch();
    return new CodeEditor(options, mode);
  }

  private readonly editor: Ace.Editor;
  /** True while `setText` runs, so that `onChange` isn't called for it. */
  private isLoading = false;

  private constructor({ element, label, theme, onChange }: CodeEditorOptions, mode: string) {
    this.editor = ace.edit(element, {
      // Must stand before `mode`, which would start a worker.
      useWorker: false,
      mode,
      theme: themeName(theme),
      newLineMode: 'unix',
      fontFamily: 'var(--font-fixed)',
      fontSize: 14,
      tabSize: 4,
      readOnly: true,
      showPrintMargin: false,
      highlightSelectedWord: true,
      enableBasicAutocompletion: true,
      enableLiveAutocompletion: true,
      liveAutocompletionDelay: SUGGEST_AFTER,
      enableSnippets: true,
      textInputAriaLabel: label,
    });
    tameSuggestions(this.editor);
    this.editor.on('change', () => {
      if (!this.isLoading) onChange();
    });
  }

  /** Takes over the file's new extension and name. */
  async rename(suffix: string, label: string): Promise<void> {
    this.editor.setOption('textInputAriaLabel', label);
    this.editor.session.setMode(await modeOf(suffix));
  }

  get text(): string {
    return this.editor.getValue();
  }

  /** Replaces the whole text, which can't be undone, and goes to its start. */
  setText(text: string): void {
    this.isLoading = true;
    const { session } = this.editor;
    // A file may end its lines in different ways. The widget would make them all alike.
    const document = session.getDocument() as Ace.Document & { $split?: (text: string) => string[] };
    document.$split = (whole) => whole.split('\n');
    session.setValue(text);
    delete document.$split;
    this.isLoading = false;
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
    this.editor.undo();
  }

  redo(): void {
    this.editor.redo();
  }

  selectAll(): void {
    this.editor.selectAll();
  }

  /** Puts a text in place of the selection. */
  insert(text: string): void {
    this.editor.insert(text, true);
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

/** Loads a file's language mode, and gives the widget's name for it. */
async function modeOf(suffix: string): Promise<string> {
  const mode = EditorModeTable.get(suffix) ?? 'text';
  await loadEditorMode(mode);
  return `ace/mode/${mode}`;
}

const themeName = (theme: 'light' | 'dark') => (theme === 'dark' ? 'ace/theme/monokai' : 'ace/theme/chrome');

interface Completer {
  autoShown?: boolean;
  showPopup(editor: Ace.Editor, options?: unknown): void;
}

/**
 * While suggestions that came unasked are open, Enter begins a new line as usual. Tab or an arrow key chooses
 * one.
 */
function tameSuggestions(editor: Ace.Editor): void {
  const completer = editor.completer as Completer;
  Object.defineProperty(completer, 'autoSelect', { get: () => !completer.autoShown, set: () => {} });
  const { showPopup } = completer;
  // The person may have gone elsewhere since the last key. Suggestions would then cover whatever is there,
  // and stay.
  completer.showPopup = (...given) => {
    if (editor.isFocused()) showPopup.apply(completer, given);
  };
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
