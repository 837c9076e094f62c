import DOMPurify from 'dompurify';
import { Marked, type Token, type TokenizerAndRendererExtension, type Tokens, type TokensList } from 'marked';
import { t } from '../../locales';
import { colorCode } from './code_colors';
import { isFalseText } from './link_text';

/** What Markdown itself can write. */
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

/** Tags stand there as they were written. Only a line break means one, as tables have no other. */
function asWritten(text: string): string {
  return quote(text).replace(/&#60;br\s*\/?&#62;/gi, '<br>');
}

const paragraphAsWritten = (text: string) => `<p>${asWritten(text.trim()).replaceAll('\n', '<br>')}</p>`;

const nameOf = ({ text, href }: Tokens.Image) => text || href;

/** They turn what follows around, and so show another command than the one that is copied. */
const DIRECTIONS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

const STRONG = /^\*\*(?=\S)((?:`[^`\n]*`|[^*`\n\\])*[^\s*`\\]|`[^`\n]*`)\*\*/;

/**
 * Where words aren't parted by blanks, as in Chinese, a sign before the closing asterisks would keep them from
 * ending what they opened: `**原因：**磁盘已满`.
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
      // After a tag such as <code> the rest would count as HTML.
      if (token.type === 'text') token.escaped = false;
      return false;
    },
    /** To load it would tell its server who reads this, and when. */
    image(image) {
      const text: Tokens.Text = { type: 'text', raw: image.raw, text: nameOf(image) };
      return this.link({ ...image, type: 'link', tokens: [text] });
    },
    link(link) {
      // A link can't hold another one.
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

/** A text by its paragraphs, lists and tables. */
export interface Markdown {
  source: string;
  /** Where links lead that are named in one block and explained in another, as JSON. */
  addresses: string;
  blocks: readonly Token[];
}

const NO_ADDRESSES = '{}';

/** What is the same as in `before` stays the same object; where the text has only grown, just its end is split. */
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

/** The last one may go on, and a list even after an empty line. */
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
    // Thousands of signs for quotes or lists within each other.
    if (!(error instanceof RangeError)) throw error;
    return Object.assign([whole(source)], { links: {} });
  }
}

/** A text that isn't taken apart. */
const whole = (source: string): Tokens.HTML => ({
  type: 'html',
  raw: source,
  text: source,
  block: true,
  pre: false,
});

/** Figures, dates and names stay on one line; the rest of the table gives way to them. */
const SHORT_CELL_CHARS = 12;

/** What a block of a stranger's text looks like: nothing in it acts, loads or covers anything. */
export function renderMarkdown(block: Token): DocumentFragment {
  const content = DOMPurify.sanitize(htmlOf(block), CLEAN) ?? new DocumentFragment();
  for (const link of content.querySelectorAll('a[href]')) tellAddress(link);
  for (const cell of content.querySelectorAll('td, th'))
    cell.classList.toggle('short', cell.textContent.length <= SHORT_CELL_CHARS);
  // What is ours comes last, so that nothing of theirs can look like it.
  for (const code of content.querySelectorAll<HTMLElement>('code[data-language]')) drawCode(code);
  return content;
}

/** Whoever wrote the text may want something to be told to a stranger by a click. */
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

/** A code gets its colours, and a button that copies it. While it is still being written it goes without colours. */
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
