import { NO_ANSWER, type ServiceFailure } from '../types/service_result';

/** The message of a thrown error; empty if it has none. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message.trim() : '';
}

/**
 * The code of an error on this machine. `otherwise` is the code for errors without one, and for calls without
 * an answer: these may have been carried out, and each caller knows what that means.
 */
export function codeOf({ code }: ServiceFailure, otherwise = 'LOCAL_INTERNAL_ERROR'): string {
  return code === undefined || code === NO_ANSWER ? otherwise : String(code);
}
