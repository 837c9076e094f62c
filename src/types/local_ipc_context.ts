/**
 * Identifies a trusted caller: a page of this program, from its loading to its end. Two contexts are the same
 * caller only when both fields are equal.
 */
export interface LocalIpcContext {
  readonly webContentsId: number;
  readonly rendererGenerationId: string;
}
