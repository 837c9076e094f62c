/**
 * Tells the domains that act on this machine which page document may call them. Each document has a signal
 * that ends its requests, and what it held is released when it has gone.
 */

import { setMaxListeners } from 'node:events';
import { common } from '../../common/common';
import { LocalError } from '../../local/local_error';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalIpcAuthority } from './ipc_authority';

type InvalidationHandler = (ended: LocalIpcContext) => unknown;

const handlers = new Set<InvalidationHandler>();
/** The signals by generation, made when a signal is first asked for. */
const documents = new Map<string, AbortController>();

/**
 * Only `core/local_ipc_context` uses this directly, and reports the window's navigation to it. All others use
 * the functions below.
 */
export const localIpcAuthority = new LocalIpcAuthority((ended) => {
  documents.get(ended.rendererGenerationId)?.abort(new LocalCallerError());
  documents.delete(ended.rendererGenerationId);
  for (const handler of handlers) void notify(handler, ended);
});

/** The message doesn't say which check failed, since it reaches the page. */
export class LocalCallerError extends LocalError {
  override readonly message = 'Local caller is not authorized.';

  constructor() {
    super('LOCAL_CALLER_FORBIDDEN');
  }
}

/**
 * Calls `handler` with each document that has ended, and gives the function that stops this. A new document
 * may exist by then, so clean up for the context that is passed, and not for the present one.
 */
export function onLocalIpcInvalidated(handler: InvalidationHandler): () => void {
  handlers.add(handler);
  return () => void handlers.delete(handler);
}

/** Throws `LocalCallerError` unless the context is still that of the main window's document. */
export function assertLocalIpcContext(context: unknown): void {
  const window = common.mainWindow;
  if (!isRecord(context) || !window || window.isDestroyed() || window.contents.isDestroyed())
    throw new LocalCallerError();
  const { id, mainFrame } = window.contents;
  if (!localIpcAuthority.isCurrent(context, id, mainFrame.url)) throw new LocalCallerError();
}

/**
 * The signal of a page document. It is aborted with a `LocalCallerError` as soon as the document goes, before
 * any clean-up. Throws if the document has gone already.
 */
export function callerSignal(context: LocalIpcContext): AbortSignal {
  assertLocalIpcContext(context);
  const { rendererGenerationId } = context;
  let document = documents.get(rendererGenerationId);
  if (!document) {
    document = new AbortController();
    // There is no limit to the listeners, since everything that the document has open may need one.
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
    // Waits a moment, so that the code that has ended the document finishes its own step first.
    await Promise.resolve();
    await handler(ended);
  } catch (error) {
    console.error('失效文档的本机资源清理未完成。', error);
  }
}
