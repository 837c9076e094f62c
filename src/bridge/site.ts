/** For sites of others that are shown in the window. */
import { afterPage, isBrowserKey, linkUnder, wantsWindow } from './browser_habits';
import { SITE_BINDING, SITE_ENTERED } from './setup';
import { SiteSearch } from './site_search';

/** What a site may leave to the browser: to reload, zoom and go back in it. */
const SITE_KEYS = new Set(['r', 'f5', '0', '+', '-', '=']);

/** Out of the site's reach: the key that leads from it to the rest of the window, and that it has the keys. */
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

/** Runs among the site's own scripts, ahead of them: only there is seen which events they stop. */
export function replaceSiteHabits(): void {
  let search: SiteSearch | undefined;
  // The browser's own keys would open windows of it, or close the site.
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

/** In a window of its own one would stay above the program's dialogs, also while the site is out of sight. */
function keepVideosInPage(): void {
  Reflect.deleteProperty(HTMLVideoElement.prototype, 'requestPictureInPicture');
  Reflect.deleteProperty(Document.prototype, 'pictureInPictureEnabled');
}

const isFind = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === 'f' && (ctrlKey || metaKey) && !shiftKey && !altKey;

/**
 * What a site opens beside its page would come in a window with the browser's tabs and bars; without them it can stand
 * where the site stands.
 */
function openWithoutBars(): void {
  const openWindow = window.open.bind(window);
  /** Where the site's own window is, so that nothing is seen to move. */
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

  /** The form finds the window by its name, and takes along what it sends. */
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

/** A window that is used again would change out of sight, behind the one that has the place now. */
const newName = () => `beside ${Math.random()}`;

/** Whether what is led there needs a further window. */
function isPlaceBeside(name: string): boolean {
  const isHere = ['', '_self', '_parent', '_top'].includes(name.toLowerCase());
  return !isHere && !hasFrame(window.top ?? window, name);
}

function hasFrame(frames: Window, name: string): boolean {
  return Array.from({ length: frames.length }, (_, at) => frames[at]).some((frame) => {
    try {
      return frame !== undefined && (frame.name === name || hasFrame(frame, name));
    } catch {
      // Another site's frame tells nobody its name.
      return false;
    }
  });
}

/** Other sites open in the system's browser. A page without an address of its own belongs to whoever has made it. */
function isOwn(address: string): boolean {
  if (!URL.canParse(address, document.baseURI)) return false;
  const { protocol, hostname } = new URL(address, document.baseURI);
  const own = location.hostname || new URL(document.baseURI).hostname;
  return ['about:', 'blob:'].includes(protocol) || (/^https?:$/.test(protocol) && hostname === own);
}
