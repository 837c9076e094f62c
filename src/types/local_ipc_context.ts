/**
 * The trusted caller: one life of the page document that the program itself loaded.
 * Two contexts are the same caller only when both fields are equal.
 */
export interface LocalIpcContext {
  readonly webContentsId: number;
  readonly rendererGenerationId: string;
}
