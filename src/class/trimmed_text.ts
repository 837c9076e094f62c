/** For a value from outside: empty for what is no text. */
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
