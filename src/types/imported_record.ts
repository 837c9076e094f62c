/** The result for one record of an imported file. */
export interface ImportedRecord {
  /** The record's name in the file, if people know it by that. */
  name?: string;
  host: string;
  port: number;
  /** True when the record was added. */
  status: boolean;
  /** Why the record was not added. */
  message: string;
  /**
   * True for a record that was saved before and holds other values now. Its name tells its kind, and it has no
   * address.
   */
  isReplaced?: boolean;
}
