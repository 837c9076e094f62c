import { changedFields } from '../../rules/changed_fields';

/**
 * The saved record with the person's changes since the form was opened. A sync may have changed the other
 * fields meanwhile.
 */
export function overSaved<Fields extends object>(saved: Fields, opened: Fields, typed: Fields): Fields {
  const changed = changedFields(opened, typed);
  return {
    ...saved,
    ...Object.fromEntries(Object.entries(typed).filter(([name]) => changed.includes(name))),
  };
}

/**
 * The notes that the person has typed. If others have come since the dialog was opened, those follow, because
 * nobody has seen them yet.
 */
export function notesOverSaved(saved: string, opened: string, typed: string): string {
  if (saved === opened || typed.includes(saved)) return typed;
  return typed === '' ? saved : `${typed}\n\n${saved}`;
}
