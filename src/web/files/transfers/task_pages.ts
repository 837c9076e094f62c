/** How many rows of a list are drawn at a time. */
export const PAGE_SIZE = 20;

/** The rows of the wanted page, or of the last one if there are fewer pages by now. */
export function pageOf<Row>(all: readonly Row[], wanted: number): { page: number; rows: Row[] } {
  const page = Math.min(wanted, Math.max(1, Math.ceil(all.length / PAGE_SIZE)));
  return { page, rows: all.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE) };
}
