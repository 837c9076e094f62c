/** Runs in websites that are shown in the window. */
import { afterPage, isBrowserKey, linkUnder, wantsWindow } from './browser_habits';
import { SITE_BINDING, SITE_ENTERED } from './setup';
import { SiteSearch } from './site_search';

/** Keys that the browser may handle in a site: they reload it, zoom, and go back. */
const SITE_KEYS = new Set(['r', 'f5', '0', '+', '-', '=']);

/**
 * Handles Ctrl+F6, which leads from the site to the rest of the window, and reports when the site gets the
 * focus. The site's own scripts can't change this.
 */
export function guardSite(): void {
  const tellShell = (window as unknown as Record<string, (text: string) => void>)[SITE_BINDING];
  const tellEntered = () => tellShell?.(SITE_ENTERED);
  addEventListener('focus', tellEntered);
  if (document.hasFocus()) tellEntered();
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'F6' || !event.ctrlKey || event.altKey || event.metaKey) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      tellShell?.(event.shiftKey ? 'back' : 'on');
    },
    { capture: true },
  );
}

/**
 * Runs in the same scope as the site's own scripts, before them, since only there it shows which events they
 * stop.
 */
export function replaceSiteHabits(): void {
  let search: SiteSearch | undefined;
  // The browser's own keys would open browser windows, or close the site.
  afterPage('keydown', (event) => {
    if (isFind(event)) {
      search ??= new SiteSearch();
      search.open();
    }
    const isSiteKey = SITE_KEYS.has(event.key.toLowerCase()) || (event.altKey && !event.ctrlKey);
    if (isBrowserKey(event) && !isSiteKey) event.preventDefault();
  });
  openWithoutBars();
  keepVideosInPage();
}

/**
 * Keeps videos out of windows of their own. Those would stay above the program's dialogs, even while the site
 * isn't shown.
 */
function keepVideosInPage(): void {
  Reflect.deleteProperty(HTMLVideoElement.prototype, 'requestPictureInPicture');
  Reflect.deleteProperty(Document.prototype, 'pictureInPictureEnabled');
}

const isFind = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === 'f' && (ctrlKey || metaKey) && !shiftKey && !altKey;

/**
 * Opens the site's new windows without the browser's tabs and bars, so that they can be shown in the site's
 * place.
 */
function openWithoutBars(): void {
  const openWindow = window.open.bind(window);
  /** The new window gets the place and size of the site's own one, so that nothing seems to move. */
  const bare = () => `popup,left=${screenX},top=${screenY},width=${innerWidth},height=${innerHeight}`;

  const openBeside: typeof window.open = (address = '', name = '_blank', features = '') => {
    if (!isPlaceBeside(name) || !isOwn(String(address))) return openWindow(address, name, features);
    if (!/\bno(opener|referrer)\b/.test(features))
      return openWindow(address, address ? newName() : name, bare());
    const opened = openWindow('', '_blank', bare());
    if (!opened) return null;
    opened.opener = null;
    opened.location.href = new URL(address, document.baseURI).href;
    return null;
  };
  window.open = openBeside;

  const follow = (event: MouseEvent) => {
    const link = linkUnder(event);
    const name = wantsWindow(event) ? '_blank' : link?.target;
    if (!link || !name || link.download || !isPlaceBeside(name)) return;
    event.preventDefault();
    const isApart = name.toLowerCase() === '_blank' && !link.relList.contains('opener');
    openBeside(link.href, name, isApart ? 'noopener' : link.rel);
  };
  afterPage('click', follow);
  afterPage('auxclick', follow);

  /**
   * Lets a form open its answer in such a window. The form finds it by its name, and sends its data there.
   */
  const leadBeside = (form: HTMLFormElement, button?: HTMLElement | null) => {
    const [owner, attribute] = button?.hasAttribute('formtarget') ? [button, 'formtarget'] : [form, 'target'];
    const target = owner.getAttribute(attribute) ?? '';
    const address = button?.getAttribute('formaction') ?? form.getAttribute('action') ?? '';
    if (!isPlaceBeside(target) || !isOwn(address)) return;
    const name = newName();
    openWindow('', name, bare());
    owner.setAttribute(attribute, name);
    setTimeout(() => owner.setAttribute(attribute, target));
  };
  afterPage('submit', (event) => {
    if (event.target instanceof HTMLFormElement) leadBeside(event.target, event.submitter);
  });
  const { submit } = HTMLFormElement.prototype;
  HTMLFormElement.prototype.submit = function (this: HTMLFormElement) {
    leadBeside(this);
    submit.call(this);
  };
}

/**
 * Each window gets a new name. If one were used again, it would change unseen behind the window that is shown
 * now.
 */
const newName = () => `beside ${Math.random()}`;

/** Whether a link or form with this target needs a new window. */
function isPlaceBeside(name: string): boolean {
  const isHere = ['', '_self', '_parent', '_top'].includes(name.toLowerCase());
  return !isHere && !hasFrame(window.top ?? window, name);
}

function hasFrame(frames: Window, name: string): boolean {
  return Array.from({ length: frames.length }, (_, at) => frames[at]).some((frame) => {
    try {
      return frame !== undefined && (frame.name === name || hasFrame(frame, name));
    } catch {
      // A frame from another site doesn't give its name.
      return false;
    }
  });
}

/**
 * Whether the address belongs to this site. Other sites open in the system's browser. A page without a host
 * of its own belongs to the site that has made it.
 */
function isOwn(address: string): boolean {
  if (!URL.canParse(address, document.baseURI)) return false;
  const { protocol, hostname } = new URL(address, document.baseURI);
  const own = location.hostname || new URL(document.baseURI).hostname;
  return ['about:', 'blob:'].includes(protocol) || (/^https?:$/.test(protocol) && hostname === own);
}
