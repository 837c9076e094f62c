import type { RecordList } from '../../types/record_list';

/** The list on screen of each kind of saved servers, for whoever has just saved or moved one. */
const lists = new Map<RecordList, (id: string) => void>();

/** Returns the way to take that back. */
export function registerSavedList(kind: RecordList, show: (id: string) => void): () => void {
  lists.set(kind, show);
  return () => {
    if (lists.get(kind) === show) lists.delete(kind);
  };
}

/** Brings a server or a group into sight, with the keys on it if they are free. */
export function showSaved(kind: RecordList, id: string): void {
  lists.get(kind)?.(id);
}
