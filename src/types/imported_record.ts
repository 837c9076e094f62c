/** What became of one record of a file. */
export interface ImportedRecord {
  host: string;
  port: number;
  /** True when it was added. */
  status: boolean;
  /** Why it was not. */
  message: string;
}
