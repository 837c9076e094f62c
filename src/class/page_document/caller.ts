/**
 * The page document that may act on this machine, as the local domains see it: what it asks for ends with
 * its signal, and what it held is released when it has gone.
 */

import { setMaxListeners } from 'node:events';
import { common } from '../../common/common';
import { LocalError } from '../../local/local_error';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalIpcAuthority } from './ipc_authority';

type InvalidationHandler = (ended: LocalIpcContext) => unknown;

const handlers = new Set<InvalidationHandler>();
/** By generation, from the first call that asked for its signal. */
const documents = new Map<string, AbortController>();

/** Fed with the window's navigation by `core/local_ipc_context`; everybody else uses the functions below. */
export const localIpcAuthority = new LocalIpcAuthority((ended) => {
  documents.get(ended.rendererGenerationId)?.abort(new LocalCallerError());
  documents.delete(ended.rendererGenerationId);
  for (const handler of handlers) void notify(handler, ended);
});

/** Says nothing about which check failed, since its text reaches the page. */
export class LocalCallerError extends LocalError {
  override readonly message = 'Local caller is not authorized.';

  constructor() {
    super('LOCAL_CALLER_FORBIDDEN');
  }
}

/**
 * Calls `handler` with each document that has ended; gives back the way to stop that. A new document
 * may be there already, so clean up by the context that is handed over, never by the present state.
 */
export function onLocalIpcInvalidated(handler: InvalidationHandler): () => void {
  handlers.add(handler);
  return () => void handlers.delete(handler);
}

/** Throws `LocalCallerError` unless the context still is the main window's document. */
export function assertLocalIpcContext(context: unknown): void {
  const window = common.mainWindow;
  if (!isRecord(context) || !window || window.isDestroyed() || window.contents.isDestroyed())
    throw new LocalCallerError();
  const { id, mainFrame } = window.contents;
  if (!localIpcAuthority.isCurrent(context, id, mainFrame.url)) throw new LocalCallerError();
}

/**
 * Aborted with a `LocalCallerError` at the moment the document goes, ahead of every clean-up. Throws when
 * it has gone already.
 */
export function callerSignal(context: LocalIpcContext): AbortSignal {
  assertLocalIpcContext(context);
  const { rendererGenerationId } = context;
  let document = documents.get(rendererGenerationId);
  if (!document) {
    document = new AbortController();
    // Whatever the document has open may listen.
    setMaxListeners(0, document.signal);
    documents.set(rendererGenerationId, document);
  }
  return document.signal;
}

function isRecord(value: unknown): value is LocalIpcContext {
  return typeof value === 'object' && value !== null;
}

async function notify(handler: InvalidationHandler, ended: LocalIpcContext): Promise<void> {
  try {
    // Whoever ended the document finishes its own step first.
    await Promise.resolve();
    await handler(ended);
  } catch (error) {
    console.error('失效文档的本机资源清理未完成。', error);
  }
}
