import { reactive } from 'vue';
import type { SavedHost } from '../../../types/saved_host';
import { t } from '../../locales';
import { type HostDialog, type HostFormModel, hostFormOf, newHostForm } from './host_form';

/** Opens and closes a host form: `<HostForm v-bind="dialog" @close="closeTerminal" />`. */
export function useHostDialog() {
  const dialog = reactive<HostDialog>({ showModel: false, tit: '', id: '', host: newHostForm() });

  function open(tit: string, host: HostFormModel, id = ''): void {
    Object.assign(dialog, { showModel: true, tit, id, host });
  }

  function addTerminal(groupId?: string): void {
    open(t('word.addServer'), newHostForm(groupId));
  }

  function editTerminal(
    host: SavedHost,
    tit = t('global.named', { what: t('word.editServer'), name: host.name }),
  ): void {
    open(tit, hostFormOf(host), host.id);
  }

  /** Opens the form for a new host with the values of a saved one. */
  function cloneTerminal(host: SavedHost): void {
    open(t('word.addServer'), hostFormOf(host));
  }

  function closeTerminal(): void {
    dialog.showModel = false;
  }

  return { dialog, addTerminal, editTerminal, cloneTerminal, closeTerminal };
}
