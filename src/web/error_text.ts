/** The message of whatever was thrown; empty when it has none. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message.trim() : '';
}
