import { sayOnPage } from './say_on_page';

const FOUND = 'kv-found';
const CURRENT = 'kv-found-current';
const COLOURS = `::highlight(${FOUND}) { background: #ffe58f; color: #000; }
::highlight(${CURRENT}) { background: #ff9632; color: #000; }`;
/** The most matches that are marked; nobody goes through more. */
const MOST = 1000;
const UNREAD = 'script, style, noscript, textarea';

/**
 * Searches the text of a site, since a browser window without bars has no search of its own. It marks the
 * matches, and leaves the page's selection, focus and elements alone, except for one element of its own.
 */
export class SiteSearch {
  private readonly host = document.createElement('div');
  private readonly field = document.createElement('input');
  private readonly count = document.createElement('span');
  private readonly colours = new CSSStyleSheet();
  private found: Range[] = [];
  private at = 0;
  private before: Element | null = null;

  constructor() {
    const { host, field, count } = this;
    host.popover = 'manual';
    host.style.cssText = `position: fixed; inset: 8px 16px auto auto; margin: 0; padding: 6px 10px;
      border: 1px solid GrayText; border-radius: 8px; background: Canvas; color: CanvasText; font: 13px sans-serif;`;
    field.style.cssText =
      'width: 180px; border: 0; outline: 0; background: none; color: inherit; font: inherit;';
    field.type = 'search';
    field.placeholder = sayOnPage('FIND_IN_PAGE');
    field.ariaLabel = field.placeholder;
    count.role = 'status';
    // The site's own style rules don't apply in there.
    host.attachShadow({ mode: 'closed' }).append(field, count);
    this.colours.replaceSync(COLOURS);
    field.addEventListener('input', () => this.search(0));
    // Keys that are typed here must not trigger the site's shortcuts.
    for (const type of ['keydown', 'keypress', 'keyup'] as const)
      host.addEventListener(type, (event) => event.stopPropagation());
    field.addEventListener('keydown', ({ key, shiftKey, isComposing }) => {
      if (isComposing) return;
      if (key === 'Enter') this.search(shiftKey ? -1 : 1);
      if (key === 'Escape') this.close();
    });
  }

  open(): void {
    const { host, field } = this;
    if (!host.isConnected) {
      this.before = document.activeElement;
      document.documentElement.append(host);
      host.showPopover();
      document.adoptedStyleSheets.push(this.colours);
    }
    field.focus();
    field.select();
    this.search(0);
  }

  private close(): void {
    this.host.remove();
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== this.colours);
    for (const name of [FOUND, CURRENT]) CSS.highlights.delete(name);
    if (this.before instanceof HTMLElement) this.before.focus({ preventScroll: true });
  }

  /** Searches the whole page each time, since it may have changed. */
  private search(step: 1 | 0 | -1): void {
    const { value } = this.field;
    this.found = value === '' ? [] : findAll(value);
    const { length } = this.found;
    this.at = step === 0 || length === 0 ? 0 : (this.at + step + length) % length;
    const current = this.found[this.at];
    this.count.textContent = value === '' ? '' : `${current ? this.at + 1 : 0}/${length}`;
    CSS.highlights.set(FOUND, new Highlight(...this.found));
    CSS.highlights.set(CURRENT, new Highlight(...(current ? [current] : [])));
    current?.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' });
  }
}

function findAll(words: string): Range[] {
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'), 'gi');
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const found: Range[] = [];
  while (found.length < MOST && texts.nextNode()) {
    const { currentNode: text } = texts;
    const matches = [...(text.nodeValue ?? '').matchAll(pattern)];
    const { parentElement } = text;
    if (matches.length === 0 || !parentElement?.checkVisibility() || parentElement.closest(UNREAD)) continue;
    for (const { index, 0: match } of matches) {
      const range = new Range();
      range.setStart(text, index);
      range.setEnd(text, index + match.length);
      found.push(range);
    }
  }
  return found;
}
