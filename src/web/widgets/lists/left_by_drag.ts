/** For `dragleave`, which also comes when the pointer only goes on to another part of the same element. */
export function isLeftByDrag({ currentTarget, relatedTarget }: DragEvent): boolean {
  const isInside =
    currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
  return !isInside;
}
