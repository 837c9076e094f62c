/** The lists of saved records that the page keeps, and reads anew when it hears that they have changed. */
export type RecordList = 'hosts' | 'ftp';
