/*
 * Gives tests typed access to `window.sftp` in the page. Everything goes through `call`, which
 * hands back the whole answer; `told` turns a failure into its text, and `given` turns it into an
 * exception.
 */
import type { Page } from 'playwright-core';

type Calls = Window['sftp'];
type Method = keyof Calls;
type Result<M extends Method> = Awaited<ReturnType<Calls[M]>>;
/**
 * Only the successful answer carries data, so the failed one is sorted out first.
 */
type Data<M extends Method> = Extract<Result<M>, { ok: true }>['data'];

/** Calls the service for remote files as the page does. */
export function sftpCalls(page: () => Page) {
  function call<M extends Method>(method: M, ...args: Parameters<Calls[M]>): Promise<Result<M>> {
    // Runs in the page and sees nothing from here; name and values travel together because
    // `evaluate` passes a single argument.
    const send = ([name, values]: [string, unknown[]]) =>
      (window.sftp as unknown as Record<string, (...all: unknown[]) => unknown>)[name]?.(...values);
    return page().evaluate(send, [method, args] as [string, unknown[]]) as Promise<Result<M>>;
  }

  /** What the call gives, or its error. */
  async function told<M extends Method>(method: M, ...args: Parameters<Calls[M]>): Promise<Data<M> | string> {
    const result = await call(method, ...args);
    return result.ok ? (result.data as Data<M>) : result.error;
  }

  async function given<M extends Method>(method: M, ...args: Parameters<Calls[M]>): Promise<Data<M>> {
    const result = await call(method, ...args);
    if (!result.ok) throw new Error(`${method}: ${result.error}`);
    return result.data as Data<M>;
  }

  return { call, told, given };
}
