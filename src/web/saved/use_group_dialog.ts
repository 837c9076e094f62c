/*
 * Uses one dialog for adding and renaming; the two differ in the title, the initial name and the
 * `save` function put into the shared state. The id of an added group is noted on saving and used
 * on closing, when the list reloads and shows it.
 */
import { reactive } from 'vue';
import type { RecordList } from '../../types/record_list';
import type { ServiceResult } from '../../types/service_result';
import { answerOf } from '../calls';
import { t } from '../locales';
import type { UnnamedGroup } from '../widgets/dialogs/GroupModal.vue';
import { AddedRecord } from './added_record';

interface SavedGroups<Group> {
  add(parentId: string, name: string): Promise<ServiceResult<{ id: string }>>;
  get(id: string): Promise<ServiceResult<Group>>;
  rename(group: Group, name: string): Promise<ServiceResult<unknown>>;
}

/** Adds and renames the groups of a list of saved servers, in a `GroupModal`. */
export function useGroupDialog<Group extends { name: string }>(
  kind: RecordList,
  reload: () => Promise<unknown>,
  groups: SavedGroups<Group>,
) {
  const dialog = reactive({ showModel: false, group: undefined as UnnamedGroup | undefined });
  const added = new AddedRecord(kind, reload);

  function nameGroup(group: UnnamedGroup): void {
    Object.assign(dialog, { showModel: true, group });
  }

  return {
    groupDialog: dialog,
    closeGroup(): void {
      dialog.showModel = false;
      // Does nothing unless an added group is still to be shown, so closing after a rename alone
      // causes no reload here.
      void added.show();
    },
    addGroup(parentId = ''): void {
      // `note` hands the answer on unchanged, so the dialog also gets a failure, for which no id
      // is noted.
      const save = async (name: string) => added.note(await groups.add(parentId, name));
      nameGroup({ tit: t('word.addGroup'), name: '', save });
    },
    async editGroup(id: string): Promise<void> {
      const group = await answerOf(groups.get(id));
      if (!group) return;
      const tit = t('global.named', { what: t('word.editGroup'), name: group.name });
      // `rename` gets the group as it was loaded here, and the new name separately.
      nameGroup({ tit, name: group.name, save: (name) => groups.rename(group, name) });
    },
  };
}
