import { NO_ANSWER, type ServiceFailure } from '../types/service_result';

/** The message of whatever was thrown; empty when it has none. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message.trim() : '';
}

/**
 * The code of what went wrong on this machine. `otherwise` stands for whatever has none, and for a call without
 * an answer: each caller knows what it means that it may have been carried out.
 */
export function codeOf({ code }: ServiceFailure, otherwise = 'LOCAL_INTERNAL_ERROR'): string {
  return code === undefined || code === NO_ANSWER ? otherwise : String(code);
}
