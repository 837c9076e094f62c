/** Quotes any text, so that a POSIX shell reads it as one word. */
export const shellWord = (text: string) => `'${text.replaceAll("'", "'\\''")}'`;
