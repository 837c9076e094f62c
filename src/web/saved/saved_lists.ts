import type { RecordList } from '../../types/record_list';
import { mayTakeFocus } from '../focus/awaited';

type Show = (id: string, mayTakeKeys: () => boolean) => void;

/** The list on screen of each kind of saved servers, for whoever has just saved or moved one. */
const lists = new Map<RecordList, Show>();

/** Returns the way to take that back. */
export function registerSavedList(kind: RecordList, show: Show): () => void {
  lists.set(kind, show);
  return () => {
    if (lists.get(kind) === show) lists.delete(kind);
  };
}

/** Brings a server or a group into sight, with the keys on it if it may take them by then. */
export function showSaved(kind: RecordList, id: string, mayTakeKeys: () => boolean = mayTakeFocus): void {
  lists.get(kind)?.(id, mayTakeKeys);
}
