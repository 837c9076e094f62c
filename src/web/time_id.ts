/** Unique within this page; the newest sorts last. */
export function timeId(): string {
  return `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
}
