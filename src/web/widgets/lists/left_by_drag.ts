/**
 * Whether a `dragleave` event really leaves its element. It also comes when the pointer only moves to another
 * part of it.
 */
export function isLeftByDrag({ currentTarget, relatedTarget }: DragEvent): boolean {
  const isInside =
    currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
  return !isInside;
}
