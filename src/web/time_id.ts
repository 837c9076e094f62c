/** An id that is unique within this page. Newer ids are sorted after older ones. */
export function timeId(): string {
  return `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
}
