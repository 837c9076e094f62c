import DOMPurify from 'dompurify';
import { Marked, type Tokens } from 'marked';

/** What Markdown itself can write. */
const CLEAN = {
  ALLOWED_TAGS: [
    ...['a', 'blockquote', 'br', 'code', 'del', 'em', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'hr', 'input'],
    ...['li', 'ol', 'p', 'pre', 'strong', 'table', 'tbody', 'td', 'th', 'thead', 'tr', 'ul'],
  ],
  ALLOWED_ATTR: ['align', 'checked', 'disabled', 'href', 'start', 'title', 'type'],
  ALLOWED_URI_REGEXP: /^(?:(?:https?|mailto):|[^a-z]|[a-z+.-]+(?:[^a-z+.-:]|$))/i,
};

const quote = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Tags stand there as they were written. Only a line break means one, as tables have no other. */
function asWritten(text: string): string {
  return quote(text).replace(/&#60;br\s*\/?&#62;/gi, '<br>');
}

const paragraphAsWritten = (text: string) => `<p>${asWritten(text.trim()).replaceAll('\n', '<br>')}</p>`;

const nameOf = ({ text, href }: Tokens.Image) => text || href;

const markdown = new Marked({
  renderer: {
    html: ({ text, block }) => (block ? paragraphAsWritten(text) : asWritten(text)),
    text(token) {
      // After a tag such as <code> the rest would count as HTML.
      if (token.type === 'text') token.escaped = false;
      return false;
    },
    /** To load it would tell its server who reads this, and when. */
    image: (image) => `<a href="${quote(image.href)}">${quote(nameOf(image))}</a>`,
    link(link) {
      // A link can't hold another one.
      link.tokens = link.tokens.map((part) =>
        part.type === 'image' ? { type: 'text', raw: part.raw, text: nameOf(part as Tokens.Image) } : part,
      );
      return false;
    },
  },
});

/** A paragraph, a list, a table. */
export interface MarkdownBlock {
  source: string;
  html: string;
}

/**
 * What a stranger's Markdown looks like, as HTML in which nothing acts, loads or covers anything. Of a text that
 * grows, the blocks from `before` that are still the same are taken over.
 */
export function renderMarkdown(text: string, before: readonly MarkdownBlock[] = []): MarkdownBlock[] {
  try {
    const tokens = markdown.lexer(text);
    // Where links lead may be said at the very end.
    const addresses = JSON.stringify(tokens.links);
    return tokens.map((token, at) => {
      const source = addresses + token.raw;
      const known = before[at];
      if (known?.source === source) return known;
      return { source, html: DOMPurify.sanitize(markdown.parser([token]), CLEAN) };
    });
  } catch (error) {
    // Thousands of signs for quotes or lists within each other.
    if (!(error instanceof RangeError)) throw error;
    return [{ source: text, html: paragraphAsWritten(text) }];
  }
}
