import type { Locator } from 'playwright-core';

/** In a list of files, by the whole of its name. */
export function fileRow(list: Locator, name: string): Locator {
  return list.getByRole('row').filter({ has: list.page().getByText(name, { exact: true }) });
}
