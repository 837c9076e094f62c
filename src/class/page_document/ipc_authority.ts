import { randomUUID } from 'node:crypto';
import type { LocalIpcContext } from '../../types/local_ipc_context';

interface TrackedDocument {
  webContentsId: number;
  /** The address that the program loaded. */
  entry: URL;
  /** The address that the trusted document has reached since. */
  route: URL;
  generationId: string | null;
  /** After the start of a reload, the address at which the new document is accepted, once. */
  reloadRoute: URL | null;
}

/**
 * Decides which document may act on this machine: only the one that the program itself has loaded. Each load
 * or reload is a new generation, and a generation that has ended never becomes valid again.
 */
export class LocalIpcAuthority {
  private document: TrackedDocument | null = null;

  constructor(private readonly onInvalidated: (context: LocalIpcContext) => void = () => {}) {}

  /** Call this before the program loads its page. Any document that was trusted before no longer is. */
  prepare(webContentsId: number, rendererURL: string): void {
    const entry = new URL(rendererURL);
    this.revokeGeneration();
    this.document = { webContentsId, entry, route: entry, generationId: null, reloadRoute: null };
  }

  /** Called when the main frame leaves its document. */
  beginNavigation(webContentsId: number): void {
    const document = this.tracked(webContentsId);
    if (!document) return;
    document.reloadRoute = document.generationId ? document.route : null;
    this.revokeGeneration();
  }

  /** Called when the main frame shows a new document. Even one at the same address is a new caller. */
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

  /** Called when the main frame's address has changed without a new document. */
  navigateInPage(webContentsId: number, url: string): void {
    const document = this.tracked(webContentsId);
    if (!document?.generationId) return;
    const address = parseURL(url);
    if (address && address.origin === document.entry.origin && !hasCredentials(address))
      document.route = address;
    else this.invalidate(webContentsId);
  }

  /** Called when the document has ended and no new one follows. */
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

  /**
   * The document, if the event is about its page. Events of other pages, such as late ones of a closed
   * window, are ignored.
   */
  private tracked(webContentsId: number): TrackedDocument | null {
    return this.document?.webContentsId === webContentsId ? this.document : null;
  }

  /** Ends the generation before its listeners are called, so that none can still use it. */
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

/** Compares addresses without query and fragment, which the page may use for its routes. */
function matches(address: URL, expected: URL): boolean {
  return (
    address.origin === expected.origin && address.pathname === expected.pathname && !hasCredentials(address)
  );
}

function hasCredentials(address: URL): boolean {
  return address.username !== '' || address.password !== '';
}
