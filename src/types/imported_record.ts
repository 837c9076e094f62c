/** What became of one record of a file. */
export interface ImportedRecord {
  /** What the file calls it, where people know it by that. */
  name?: string;
  host: string;
  port: number;
  /** True when it was added. */
  status: boolean;
  /** Why it was not. */
  message: string;
}
