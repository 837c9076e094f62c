import { changedFields } from '../../rules/changed_fields';

/**
 * What the person has changed in a form since it was opened, laid over the record as it is saved now: a sync may have
 * brought another value for the rest of it.
 */
export function overSaved<Fields extends object>(saved: Fields, opened: Fields, typed: Fields): Fields {
  const changed = changedFields(opened, typed);
  return {
    ...saved,
    ...Object.fromEntries(Object.entries(typed).filter(([name]) => changed.includes(name))),
  };
}
