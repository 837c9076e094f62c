const LISTS = '[role=menu], [role=listbox]';
const ITEMS = '[role=menuitem], [role=option]';

/** The items of a list that can be chosen, without those of lists inside it. */
export function choicesOf(list: Element | null | undefined): HTMLElement[] {
  return [...(list?.querySelectorAll<HTMLElement>(ITEMS) ?? [])].filter(
    (item) =>
      item.closest(LISTS) === list &&
      !item.matches(':disabled, [aria-disabled=true]') &&
      item.checkVisibility({ visibilityProperty: true }),
  );
}

/**
 * Moves the focus in the list that holds `target`, with Home, End and the arrow keys, from either end on to
 * the other one. In a list of several columns, the arrows lead to the neighbours. False for other keys, and
 * outside of lists.
 */
export function stepInList(target: Element, key: string): boolean {
  const items = choicesOf(target.closest(LISTS));
  const [first] = items;
  if (!first) return false;
  const { top } = first.getBoundingClientRect();
  const columns = items.filter((item) => item.getBoundingClientRect().top === top).length;
  const at = items.findIndex((item) => item.matches(':focus'));
  const last = items.length - 1;
  const steps: Record<string, number | undefined> = {
    Home: 0,
    End: last,
    ArrowDown: at + columns,
    ArrowUp: at < 0 ? -1 : at - columns,
    ...(columns > 1 && { ArrowLeft: at - 1, ArrowRight: at + 1 }),
  };
  const next = steps[key];
  if (next === undefined) return false;
  const isWithin = next >= 0 && next <= last;
  if (isWithin) items[next]?.focus();
  else if (columns === 1 || at < 0) items.at(next < 0 ? -1 : 0)?.focus();
  return true;
}
