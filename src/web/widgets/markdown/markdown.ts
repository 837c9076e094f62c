import DOMPurify from 'dompurify';
import { Marked, type Token, type TokenizerAndRendererExtension, type Tokens, type TokensList } from 'marked';
import { t } from '../../locales';
import { colorCode } from './code_colors';
import { isFalseText } from './link_text';

/** Allows only the elements and attributes that Markdown itself produces. */
const CLEAN = {
  ALLOWED_TAGS: [
    ...['a', 'blockquote', 'br', 'code', 'del', 'em', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'hr', 'input'],
    ...['li', 'ol', 'p', 'pre', 'strong', 'table', 'tbody', 'td', 'th', 'thead', 'tr', 'ul'],
  ],
  ALLOWED_ATTR: ['align', 'checked', 'disabled', 'href', 'start', 'title', 'type'],
  ALLOWED_URI_REGEXP: /^(?:(?:https?|mailto):|[^a-z]|[a-z+.-]+(?:[^a-z+.-:]|$))/i,
  RETURN_DOM_FRAGMENT: true as const,
};

const quote = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * Shows HTML tags as they were written. Only line breaks work, since tables have no other way to make one.
 */
function asWritten(text: string): string {
  return quote(text).replace(/&#60;br\s*\/?&#62;/gi, '<br>');
}

const paragraphAsWritten = (text: string) => `<p>${asWritten(text.trim()).replaceAll('\n', '<br>')}</p>`;

const nameOf = ({ text, href }: Tokens.Image) => text || href;

/**
 * Characters that reverse the text after them. A command with them would look different from what is copied.
 */
const DIRECTIONS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

const STRONG = /^\*\*(?=\S)((?:`[^`\n]*`|[^*`\n\\])*[^\s*`\\]|`[^`\n]*`)\*\*/;

/**
 * Finds bold text in languages without blanks between words, such as Chinese. There, a punctuation mark
 * before the closing asterisks would keep them from ending the bold text: `**原因：**磁盘已满`.
 */
const strong: TokenizerAndRendererExtension = {
  name: 'strong',
  level: 'inline',
  tokenizer(source) {
    const [raw, text = ''] = STRONG.exec(source) ?? [];
    return raw === undefined
      ? undefined
      : { type: 'strong', raw, text, tokens: this.lexer.inlineTokens(text) };
  },
};

const FENCE_END = /\n {0,3}(?:`{3,}|~{3,})\s*$/;

const markdown = new Marked({
  breaks: true,
  extensions: [strong],
  renderer: {
    html: ({ text, block }) => (block ? paragraphAsWritten(text) : asWritten(text)),
    text(token) {
      // Otherwise, text after a tag such as <code> would count as HTML.
      if (token.type === 'text') token.escaped = false;
      return false;
    },
    /**
     * Shows a link instead of a picture. Loading the picture would tell its server who reads this text, and
     * when.
     */
    image(image) {
      const text: Tokens.Text = { type: 'text', raw: image.raw, text: nameOf(image) };
      return this.link({ ...image, type: 'link', tokens: [text] });
    },
    link(link) {
      // A link can't contain another link.
      link.tokens = link.tokens.map((part) =>
        part.type === 'image' ? { type: 'text', raw: part.raw, text: nameOf(part as Tokens.Image) } : part,
      );
      return false;
    },
    code({ text, lang = '', raw }) {
      const shown = text.replace(DIRECTIONS, (sign) => `U+${sign.charCodeAt(0).toString(16).toUpperCase()}`);
      const name = quote(lang.trim().split(/\s/)[0] ?? '');
      return `<pre><code data-language="${name}" data-ended="${FENCE_END.test(raw)}">${quote(shown)}</code></pre>`;
    },
  },
});

/** A text, divided into its paragraphs, lists and tables. */
export interface Markdown {
  source: string;
  /** Addresses that are defined in one block and used in another, as JSON. */
  addresses: string;
  blocks: readonly Token[];
}

const NO_ADDRESSES = '{}';

/**
 * Divides a text into blocks. Blocks that are the same as in `before` stay the same objects. If the text has
 * only grown, just its end is read again.
 */
export function splitMarkdown(text: string, before?: Markdown): Markdown {
  const source = text.replace(/\r\n?/g, '\n');
  const known =
    before?.addresses === NO_ADDRESSES && source.startsWith(before.source) ? endedBlocks(before.blocks) : [];
  const start = known.reduce((sum, { raw }) => sum + raw.length, 0);
  const tokens = lex(source.slice(start));
  const addresses = JSON.stringify(tokens.links);
  if (known.length > 0 && addresses !== NO_ADDRESSES) return splitMarkdown(text);
  const blocks = [...known, ...tokens].map((block, at) => {
    const last = before?.addresses === addresses ? before.blocks[at] : undefined;
    return last?.raw === block.raw ? last : block;
  });
  return { source, addresses, blocks };
}

/**
 * The blocks that can't change when the text grows. The last one may go on, and a list even after an empty
 * line.
 */
function endedBlocks(blocks: readonly Token[]): readonly Token[] {
  return blocks.slice(
    0,
    Math.max(
      0,
      blocks.findLastIndex(({ type }) => type !== 'space'),
    ),
  );
}

function lex(source: string): TokensList {
  try {
    return markdown.lexer(source);
  } catch (error) {
    // Thousands of quotes or lists inside each other exceed the stack.
    if (!(error instanceof RangeError)) throw error;
    return Object.assign([whole(source)], { links: {} });
  }
}

/** Makes one block of a whole text, without reading its Markdown. */
const whole = (source: string): Tokens.HTML => ({
  type: 'html',
  raw: source,
  text: source,
  block: true,
  pre: false,
});

/** Table cells with up to this many letters, such as numbers, dates and names, stay on one line. */
const SHORT_CELL_CHARS = 12;

/** Draws a block of a text that somebody else wrote. Nothing in it runs, loads or covers anything. */
export function renderMarkdown(block: Token): DocumentFragment {
  const content = DOMPurify.sanitize(htmlOf(block), CLEAN) ?? new DocumentFragment();
  for (const link of content.querySelectorAll('a[href]')) tellAddress(link);
  for (const cell of content.querySelectorAll('td, th'))
    cell.classList.toggle('short', cell.textContent.length <= SHORT_CELL_CHARS);
  // The program's own elements are added last, so that nothing in the text can imitate them.
  for (const code of content.querySelectorAll<HTMLElement>('code[data-language]')) drawCode(code);
  return content;
}

/** Shows where a link leads, since its text may claim something else. */
function tellAddress(link: Element): void {
  const address = link.getAttribute('href') ?? '';
  if (isFalseText(link.textContent, address)) link.textContent = address;
  link.setAttribute('title', address);
  link.setAttribute('target', '_blank');
  link.setAttribute('rel', 'noopener noreferrer');
}

function htmlOf(block: Token): string {
  try {
    return markdown.parser([block]);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    return markdown.parser([whole(block.raw)]);
  }
}

/**
 * Colours a piece of code and adds a button to copy it. While the code is still being written, it has no
 * colours.
 */
function drawCode(code: HTMLElement): void {
  const { language = '', ended } = code.dataset;
  const text = code.textContent;
  const colored = ended === 'true' ? colorCode(text, language) : undefined;
  const shown = document.createElement('div');
  shown.className = 'code-block';
  shown.innerHTML = `<div class="code-header">
    <span class="code-language">${quote(language || t('aiAgentPanel.code'))}</span>
    <button type="button" class="code-copy" aria-label="${quote(t('aiAgentPanel.copyCode'))}">
      <span class="copy-label">${quote(t('word.copy'))}</span>
    </button>
  </div>
  <pre tabindex="0"><code class="hljs language-${colored === undefined ? 'plaintext' : quote(language)}">${colored ?? quote(text)}</code></pre>`;
  code.parentElement?.replaceWith(shown);
}
