/** The lists of recent connections: one for saved hosts, one for saved FTP connections. */
export type RecentScope = 'terminal' | 'ftp';

/** The most entries in each list. */
export const MAX_RECENT_CONNECTIONS = 9;
const MAX_ID_LENGTH = 256;

/** Whether the value can be the id of a saved record. */
export const isRecentTargetId = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_ID_LENGTH;
