/**
 * The lists of saved records that the page keeps. It reads one again when it is told that the list has
 * changed.
 */
export type RecordList =
  ('hosts' | 'ftp' | 'settings') | ('credentials' | 'proxies' | 'commands' | 'providers');
