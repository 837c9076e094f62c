import { reactive } from 'vue';
import type { ServiceResult } from '../../../types/service_result';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import type { UnnamedGroup } from './GroupModal.vue';
import { readForForm } from './read_for_form';

interface NamedGroups<Group> {
  /** Adds a group. Without a parent it stands at the top level. */
  add(name: string, parentId: string): Promise<ServiceResult<unknown>>;
  get(id: string): Promise<ServiceResult<Group>>;
  /** Renames a group, which is given as it is saved now. A sync may have moved it since the dialog opened. */
  rename(group: Group, name: string): Promise<ServiceResult<unknown>>;
  closed(saved: boolean): unknown;
}

/** Opens a `GroupModal` to add or rename a group. */
export function useGroupDialog<Group extends { name: string }>(
  groups: NamedGroups<Group>,
  titles: { add: TextPath; edit: TextPath } = { add: 'word.addGroup', edit: 'word.editGroup' },
) {
  const groupDialog = reactive({ showModel: false, group: undefined as UnnamedGroup | undefined });

  function nameGroup(group: UnnamedGroup): void {
    Object.assign(groupDialog, { showModel: true, group });
  }

  return {
    groupDialog,
    closeGroup(saved: boolean): void {
      groupDialog.showModel = false;
      void groups.closed(saved);
    },
    addGroup(parentId = ''): void {
      nameGroup({ tit: t(titles.add), name: '', save: (name) => groups.add(name, parentId) });
    },
    async editGroup(id: string): Promise<void> {
      const group = await readForForm(groupDialog, groups.get(id));
      if (!group) return;
      const tit = t('global.named', { what: t(titles.edit), name: group.name });
      const save = async (name: string) => {
        const saved = await groups.get(id);
        return saved.ok ? groups.rename(saved.data, name) : saved;
      };
      nameGroup({ tit, name: group.name, save });
    },
  };
}
