import type { ServiceFailure } from '../types/service_result';

/** The message of whatever was thrown; empty when it has none. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message.trim() : '';
}

/** For `catch`: a call that broke down answers like one that was refused. */
export function failedResult(error: unknown): ServiceFailure {
  return { ok: false, error: errorText(error) };
}

/** The code of what went wrong on this machine; `otherwise` stands for whatever has none. */
export function codeOf({ code }: ServiceFailure, otherwise = 'LOCAL_INTERNAL_ERROR'): string {
  return String(code ?? otherwise);
}
