import { randomUUID } from 'node:crypto';
import { onLocalIpcInvalidated } from '../class/page_document/caller';
import { common } from '../common/common';
import type { SchemeHooks, SchemeRequest, Shell } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { getLocalIpcContext } from './local_ipc_context';

export const PREVIEW_SCHEME = 'kv-local-preview';

/**
 * The header that carries the ticket from the request's hooks to its handler. If the page sends a header with
 * this name, it is dropped.
 */
const TICKET_HEADER = 'X-KV-Preview-Request';
/** Gives the pictures, and decides which of them the page may load. */
export interface LocalPreviews {
  authorize(url: string, contentsId: number | null, resourceType: string): boolean;
  respond(request: Request, pageOrigin: string): Promise<Response>;
}

const MAX_TICKETS = 128;
const TICKET_LIFE_MS = 10_000;

interface Ticket {
  url: string;
  method: string;
  owner: LocalIpcContext;
  timer: NodeJS.Timeout;
}

/**
 * Serves previews of local images under their own scheme. The handler also gets requests that no hook has
 * seen, such as those of a worker, and recognises them by the missing one-time ticket. Without `previews` all
 * requests are refused.
 */
export function registerLocalPreviewProtocol(shell: Shell, previews?: LocalPreviews): void {
  const gate = new PreviewGate(previews);
  onLocalIpcInvalidated((ended) => gate.dropTicketsOf(ended));
  shell.interceptScheme(PREVIEW_SCHEME, gate);
}

class PreviewGate implements SchemeHooks {
  private readonly tickets = new Map<string, Ticket>();

  constructor(private readonly previews?: LocalPreviews) {}

  beforeRequest({ url, contentsId, resourceType }: SchemeRequest): boolean {
    return this.previews?.authorize(url, contentsId, resourceType) === true;
  }

  beforeHeaders(request: SchemeRequest): Record<string, string> | null {
    const owner = currentOwner();
    if (!owner || this.tickets.size >= MAX_TICKETS || !this.beforeRequest(request)) return null;
    const { url, method } = request;
    const id = randomUUID();
    const timer = setTimeout(() => this.tickets.delete(id), TICKET_LIFE_MS).unref();
    this.tickets.set(id, { url, method, owner, timer });
    const headers = Object.entries(request.headers).filter(
      ([name]) => name.toLowerCase() !== TICKET_HEADER.toLowerCase(),
    );
    return { ...Object.fromEntries(headers), [TICKET_HEADER]: id };
  }

  async respond(request: Request): Promise<Response> {
    const ticket = this.take(request.headers.get(TICKET_HEADER) ?? '');
    const owner = currentOwner();
    const page = common.mainWindow?.contents.mainFrame.url;
    const isValid = ticket?.url === request.url && ticket.method === request.method;
    if (!isValid || !owner || !page || !isSame(ticket.owner, owner)) return refusal();
    return this.previews?.respond(request, new URL(page).origin) ?? refusal();
  }

  dropTicketsOf(ended: LocalIpcContext): void {
    for (const [id, ticket] of this.tickets) if (isSame(ticket.owner, ended)) this.take(id);
  }

  /** Each ticket can be used once, even if its request is then refused. */
  private take(id: string): Ticket | undefined {
    const ticket = this.tickets.get(id);
    this.tickets.delete(id);
    clearTimeout(ticket?.timer);
    return ticket;
  }
}

function refusal(): Response {
  return new Response(null, { status: 403 });
}

/** The trusted document that the main window shows now. */
function currentOwner(): LocalIpcContext | null {
  const contents = common.mainWindow?.contents;
  if (!contents || contents.isDestroyed()) return null;
  return getLocalIpcContext({ sender: contents, senderFrame: contents.mainFrame });
}

function isSame(one: LocalIpcContext, other: LocalIpcContext): boolean {
  return one.webContentsId === other.webContentsId && one.rendererGenerationId === other.rendererGenerationId;
}
