import type { RecordList } from '../../types/record_list';
import { mayTakeFocus } from '../focus/awaited';

type Show = (id: string, mayTakeKeys: () => boolean) => void;

/** The functions that show a record in each kind of list on screen. */
const lists = new Map<RecordList, Show>();

/** Registers a list. Gives the function that undoes it. */
export function registerSavedList(kind: RecordList, show: Show): () => void {
  lists.set(kind, show);
  return () => {
    if (lists.get(kind) === show) lists.delete(kind);
  };
}

/** Scrolls to a server or group in its list, and focuses it if `mayTakeKeys` allows that by then. */
export function showSaved(kind: RecordList, id: string, mayTakeKeys: () => boolean = mayTakeFocus): void {
  lists.get(kind)?.(id, mayTakeKeys);
}
