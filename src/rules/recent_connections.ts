/** What was connected to last: saved hosts, or saved FTP connections. */
export type RecentScope = 'terminal' | 'ftp';

/** Of each scope. */
export const MAX_RECENT_CONNECTIONS = 9;
const MAX_ID_LENGTH = 256;

/** The id of a saved record. */
export const isRecentTargetId = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_ID_LENGTH;
