import { CodedError } from '../common/errors';
import { tellFailure } from '../common/tell_failure';
import type { ServiceFailure, ServiceResult, ServiceSuccess } from '../types/service_result';

/**
 * Base class of everything that the page may call. The page can call all static functions of a class whose
 * names don't begin with an underscore.
 */
export abstract class ServiceBase {
  /** False if the page can't use this service at all. */
  static exposeIpc?: boolean;
  /** True if every operation gets the trusted caller context as its first argument. */
  static requiresIpcContext?: boolean;

  static ok(): ServiceSuccess<null>;
  static ok<T>(data: T): ServiceSuccess<T>;
  static ok(data: unknown = null): ServiceSuccess<unknown> {
    return { ok: true, data };
  }

  static err(error: string, code?: string | number): ServiceFailure {
    return code === undefined ? { ok: false, error } : { ok: false, error, code };
  }
}

export type ServiceClass = typeof ServiceBase;

/** The data in a result; null if there is none. */
type Data<T> = T extends void ? null : T;

/** Gives the result of an operation: its data, or its error as a failed result. */
export async function answer<T>(work: () => T | Promise<T>): Promise<ServiceResult<Data<T>>> {
  try {
    return ServiceBase.ok(((await work()) ?? null) as Data<T>);
  } catch (error) {
    return ServiceBase.err(tellFailure(error), error instanceof CodedError ? error.code : undefined);
  }
}
