/**
 * The types of the page's service objects. They are derived from the service classes, so that a misspelt call
 * or a wrong argument doesn't compile.
 */
import type { ServiceModules } from '../services/list.generated';
import type { PackedList } from '../types/packed_list';

type ServiceExport<M> = {
  [K in keyof M as M[K] extends { ok: unknown; err: unknown; prototype: unknown } ? K : never]: M[K];
};

type AllServices = { [F in keyof ServiceModules]: ServiceExport<ServiceModules[F]> }[keyof ServiceModules];
type Merged<U> = (U extends unknown ? (one: U) => void : never) extends (all: infer I) => void ? I : never;

type Operation = (...args: never[]) => unknown;
type PublicOperations<C> = {
  [K in Exclude<keyof C, 'prototype' | 'ok' | 'err' | `_${string}`> as C[K] extends Operation
    ? K
    : never]: C[K];
};

/** The bridge doesn't pass the caller context, so on the page such an operation lacks its first argument. */
type PageArguments<C, F extends Operation> = C extends { requiresIpcContext: true }
  ? Parameters<F> extends [unknown, ...infer Rest]
    ? Rest
    : []
  : Parameters<F>;

/** A packed list arrives on the page as an ordinary list. */
type Arrived<Answer> =
  Answer extends PackedList<infer Item>
    ? Item[]
    : Answer extends ArrayBufferView
      ? Answer
      : { [K in keyof Answer]: Arrived<Answer[K]> };

type PageObject<C> = {
  [K in keyof PublicOperations<C>]: PublicOperations<C>[K] extends infer F extends Operation
    ? (...args: PageArguments<C, F>) => Promise<Arrived<Awaited<ReturnType<F>>>>
    : never;
};

/** Each service is a global object of the page: `Settings` is `window.settings`. */
export type PageServices = {
  [K in keyof Merged<AllServices> as Merged<AllServices>[K] extends { exposeIpc: false }
    ? never
    : Uncapitalize<K & string>]: PageObject<Merged<AllServices>[K]>;
};
