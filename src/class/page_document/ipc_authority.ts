import { randomUUID } from 'node:crypto';
import type { LocalIpcContext } from '../../types/local_ipc_context';

interface TrackedDocument {
  webContentsId: number;
  /** The address that the program loaded. */
  entry: URL;
  /** Where the trusted document has got to since. */
  route: URL;
  generationId: string | null;
  /** A reload may commit to the route that the trusted document had reached, once. */
  reloadRoute: URL | null;
}

/**
 * Decides which document may act on this machine: the one that the program itself loaded, for one
 * life of it. Each life is a generation, and a generation that has ended never comes back.
 */
export class LocalIpcAuthority {
  private document: TrackedDocument | null = null;

  constructor(private readonly onInvalidated: (context: LocalIpcContext) => void = () => {}) {}

  /** The program is about to load its page; whatever was trusted before no longer is. */
  prepare(webContentsId: number, rendererURL: string): void {
    const entry = new URL(rendererURL);
    this.revokeGeneration();
    this.document = { webContentsId, entry, route: entry, generationId: null, reloadRoute: null };
  }

  /** The main frame is leaving its document. */
  beginNavigation(webContentsId: number): void {
    const document = this.tracked(webContentsId);
    if (!document) return;
    document.reloadRoute = document.generationId ? document.route : null;
    this.revokeGeneration();
  }

  /** The main frame shows a new document; even one at the same address is a new caller. */
  commit(webContentsId: number, url: string): void {
    const document = this.tracked(webContentsId);
    if (!document) return;
    this.revokeGeneration();
    const address = parseURL(url);
    const { entry, reloadRoute } = document;
    document.reloadRoute = null;
    if (!address || !(matches(address, entry) || (reloadRoute && matches(address, reloadRoute)))) return;
    document.route = address;
    document.generationId = randomUUID();
  }

  /** The main frame's address changed without a new document. */
  navigateInPage(webContentsId: number, url: string): void {
    const document = this.tracked(webContentsId);
    if (!document?.generationId) return;
    const address = parseURL(url);
    if (address && address.origin === document.entry.origin && !hasCredentials(address))
      document.route = address;
    else this.invalidate(webContentsId);
  }

  /** The document has died without a successor. */
  invalidate(webContentsId: number): void {
    const document = this.tracked(webContentsId);
    if (!document) return;
    this.revokeGeneration();
    document.reloadRoute = null;
  }

  getContext(webContentsId: number, frameURL: string): LocalIpcContext | null {
    const document = this.tracked(webContentsId);
    const address = parseURL(frameURL);
    if (!document?.generationId || !address || !matches(address, document.route)) return null;
    return { webContentsId, rendererGenerationId: document.generationId };
  }

  isCurrent(context: LocalIpcContext, webContentsId: number, frameURL: string): boolean {
    const current = this.getContext(webContentsId, frameURL);
    return (
      current !== null &&
      context.webContentsId === current.webContentsId &&
      context.rendererGenerationId === current.rendererGenerationId
    );
  }

  /** Events of another page, such as the late ones of a window that has gone, change nothing. */
  private tracked(webContentsId: number): TrackedDocument | null {
    return this.document?.webContentsId === webContentsId ? this.document : null;
  }

  /** The generation is over before anybody hears of it, so no listener can still use it. */
  private revokeGeneration(): void {
    const { document } = this;
    if (!document?.generationId) return;
    const ended = { webContentsId: document.webContentsId, rendererGenerationId: document.generationId };
    document.generationId = null;
    this.onInvalidated(ended);
  }
}

function parseURL(text: string): URL | null {
  if (!URL.canParse(text)) return null;
  const address = new URL(text);
  return address.protocol === 'http:' || address.protocol === 'https:' ? address : null;
}

/** Query and fragment are the page's own business: its routes may live there. */
function matches(address: URL, expected: URL): boolean {
  return (
    address.origin === expected.origin && address.pathname === expected.pathname && !hasCredentials(address)
  );
}

function hasCredentials(address: URL): boolean {
  return address.username !== '' || address.password !== '';
}
