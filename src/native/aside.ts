/** Where the old text lies for a moment while the new one, which lies at `path`, takes its name. */
export const asideOf = (path: string): string => `${path}.old`;
