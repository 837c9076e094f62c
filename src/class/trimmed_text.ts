/** Trims a value from outside; anything but a text gives an empty text. */
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
