import { fileSuffix } from '../file_types';

/** How a text is indented and commented, so that the editor goes on in the same way. */
interface TextStyle {
  /** Whether Tab writes a tab, and not blanks. Tables and makefiles can't do without. */
  usesTabs: boolean;
  /** How many blanks Tab writes, or how wide a tab is shown. */
  tabSize: number;
  /** What a comment begins with, where the language alone doesn't tell. */
  commentSign: string;
}

const USUAL_TAB_SIZE = 4;

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

export function styleOf(path: string, text: string): TextStyle {
  const tabbed = count(text, /^\t/gm);
  // A single blank aligns the stars of a long comment, and indents nothing.
  const spaced = count(text, /^ {2}/gm);
  const usesTabs = tabbed + spaced > 0 ? tabbed > spaced : text.includes('\t');
  const firstIndent = /^ {2,8}(?=\S)/m.exec(text)?.[0].length;
  const firstComment = /^[ \t]*([#;])/m.exec(text)?.[1];
  return {
    usesTabs,
    tabSize: (!usesTabs && firstIndent) || USUAL_TAB_SIZE,
    commentSign: fileSuffix(path) === 'ini' ? ';' : (firstComment ?? '#'),
  };
}
