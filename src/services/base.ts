import { CodedError } from '../common/errors';
import { tellFailure } from '../common/tell_failure';
import type { ServiceFailure, ServiceResult, ServiceSuccess } from '../types/service_result';

/**
 * Base of every class that the page may call. Own static functions whose name has no leading
 * underscore are reachable from the page; everything else stays inside the main process.
 */
export abstract class ServiceBase {
  /** False keeps the whole service off the bus. */
  static exposeIpc?: boolean;
  /** True hands every operation the trusted caller context ahead of the page's arguments. */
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

/** What a result carries: null stands for nothing. */
type Data<T> = T extends void ? null : T;

/** The result of one operation: what `work` gives, or what it throws as a failure. */
export async function answer<T>(work: () => T | Promise<T>): Promise<ServiceResult<Data<T>>> {
  try {
    return ServiceBase.ok(((await work()) ?? null) as Data<T>);
  } catch (error) {
    return ServiceBase.err(tellFailure(error), error instanceof CodedError ? error.code : undefined);
  }
}
