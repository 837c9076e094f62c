/** What the page keeps of all that is saved, and reads anew when it hears that it has changed. */
export type RecordList =
  ('hosts' | 'ftp' | 'settings') | ('credentials' | 'proxies' | 'commands' | 'providers');
