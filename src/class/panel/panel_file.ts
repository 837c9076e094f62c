/** Exports and imports a file with the saved panels, their groups and their proxies. */
import pLimit from 'p-limit';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { tellFailure } from '../../common/tell_failure';
import { PanelGroup } from '../../entity/panel';
import type { ImportedPanel } from '../../types/panel';
import { importProxies } from '../proxy/imported_proxies';
import { listProxies } from '../proxy/saved_proxies';
import { addEach, exportRecords, type FileRecord, importRecords } from '../storage/record_file';
import { ReplacedRecords } from '../storage/replaced_records';
import { addPanelGroup, listPanelGroups } from './groups';
import { bindNewPanel, listAllPanels } from './panels';

/**
 * Each panel is bound before it is saved, and one that doesn't answer takes long, so several are bound at
 * once.
 */
const PANELS_AT_ONCE = 5;

export function exportPanels(passphrase: string): Promise<void> {
  return exportRecords('panel', passphrase, () => ({
    proxies: listProxies(),
    groups: listPanelGroups(),
    panels: listAllPanels(),
  }));
}

/**
 * Imports the file, and reports the outcome for each panel, after the saved records that hold something else
 * now. The panels are saved in the order of the file.
 */
export async function importPanels(): Promise<ImportedPanel[]> {
  const lists = await importRecords();
  if (lists.isEmpty('panels')) throw new Refusal(say('PANEL_IMPORT_EMPTY'));
  const replaced = new ReplacedRecords();
  await importProxies(lists.get('proxies'), replaced);
  const addGroup = (group: FileRecord) => addPanelGroup(group.text('name'), group.text('id'));
  await addEach(lists.get('groups'), replaced.watch('GROUP_REPLACED', PanelGroup, addGroup));
  const limit = pLimit(PANELS_AT_ONCE);
  const bound = lists.get('panels').map((panel) => ({ panel, save: limit(() => bindPanel(panel)) }));
  const imported: ImportedPanel[] = [];
  for (const { panel, save } of bound) imported.push(savePanel(panel, await save));
  const changed = replaced.names.map((title) => ({
    title,
    url: '',
    status: true,
    message: '',
    isReplaced: true,
  }));
  return [...changed, ...imported];
}

/** Binds a panel, and gives the function that saves it. That throws if the panel has refused. */
async function bindPanel(panel: FileRecord): Promise<() => void> {
  const [title, url, secretKey] = [panel.text('title'), panel.text('url'), panel.text('secretKey')];
  const references = { groupId: panel.text('groupId'), proxyId: panel.text('proxyId') };
  try {
    return await bindNewPanel({ title, url, secretKey, ...references }, panel.text('id'));
  } catch (error) {
    return () => {
      throw error;
    };
  }
}

function savePanel(panel: FileRecord, save: () => void): ImportedPanel {
  const [title, url] = [panel.text('title'), panel.text('url')];
  try {
    save();
    return { title, url, status: true, message: '' };
  } catch (error) {
    return { title, url, status: false, message: tellFailure(error) };
  }
}
