/** A text that is open in a tab. Whoever owns the tab keeps it, loads it and saves it. */
export interface EditorDocument {
  path: string;
  /** Every line ends with LF; any other control character belongs to its line. */
  content: string;
  /** Differs from what is saved. */
  dirty: boolean;
  loading: boolean;
  /** It is on the way to its file, and can be typed on. */
  saving?: boolean;
  readOnly: boolean;
  /** Could not be loaded; the tab offers to try again. */
  failed?: boolean;
  /** Why, where somebody has said so. */
  failure?: string;
  /** Where to go, counted from 1. Each id leads there once. */
  location?: { requestId: string; line: number; column: number };
}
