/** Exports and imports a file with the saved hosts and everything that they use. */
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { eachInSlices } from '../../common/slices';
import type { ImportedRecord } from '../../types/imported_record';
import { type HostFields, HostRoute } from '../../types/saved_host';
import { commandTree } from '../commands/command_tree';
import { addCommand } from '../commands/commands';
import { parentsFirst } from '../parents_first';
import { importProxies } from '../proxy/imported_proxies';
import { listProxies } from '../proxy/saved_proxies';
import { addEach, addReported, exportRecords, type FileRecord, importRecords } from '../storage/record_file';
import { addCredential, listCredentials } from './credentials';
import { addGroup } from './groups';
import { addHost } from './hosts';
import { listGroupRows, listHostRows } from './list';

export function exportHosts(passphrase: string): Promise<void> {
  return exportRecords('terminal', passphrase, () => ({
    commandGroups: commandTree.listGroups(),
    commands: commandTree.listRecords(),
    proxies: listProxies(),
    credentials: listCredentials(),
    groups: listGroupRows(),
    terminals: listHostRows(),
  }));
}

/**
 * Imports the records of a file. They keep their ids, so that they still refer to each other. The outcome is
 * reported for each host only.
 */
export async function importHosts(): Promise<ImportedRecord[]> {
  const lists = await importRecords();
  if (lists.isEmpty('terminals')) throw new Refusal(say('HOST_IMPORT_EMPTY'));

  await addEach(parentsFirst(lists.get('commandGroups'), idOf, parentOf), (group) =>
    commandTree.addGroup(parentOf(group), group.text('name'), idOf(group)),
  );
  await addEach(lists.get('commands'), (command) => {
    const fields = {
      name: command.text('name'),
      value: command.text('value'),
      groupId: command.text('groupId'),
    };
    addCommand(fields, idOf(command));
  });
  await importProxies(lists.get('proxies'));
  await addEach(lists.get('credentials'), (credential) =>
    addCredential({ name: credential.text('name'), ...loginOf(credential) }, idOf(credential)),
  );
  await addEach(parentsFirst(lists.get('groups'), idOf, parentOf), (group) =>
    addGroup(parentOf(group), group.text('name'), idOf(group)),
  );
  const hosts: (HostFields & { id: string })[] = [];
  await eachInSlices(parentsFirst(lists.get('terminals'), idOf, jumpHostOf), (host) => {
    hosts.push({ ...hostOf(host), id: idOf(host) });
  });
  return addHosts(hosts);
}

/** Adds the hosts one after the other, and reports the outcome for each. */
export const addHosts = (hosts: (HostFields & { id?: string })[]): Promise<ImportedRecord[]> =>
  addReported(hosts, ({ id, ...fields }) => void addHost(fields, id));

const idOf = (record: FileRecord) => record.text('id');
const parentOf = (group: FileRecord) => group.text('parentId');
/**
 * The id of the jump host, if the host uses one. With another route, the id may be left over from earlier.
 */
const jumpHostOf = (host: FileRecord) =>
  host.number('proxyType') === HostRoute.jumpHost ? host.text('jumpId') : '';

const loginOf = (record: FileRecord) => ({
  auType: record.number('auType'),
  user: record.text('user'),
  pass: record.text('pass'),
  privateKey: record.text('privateKey'),
  passphrase: record.text('passphrase'),
});

const hostOf = (record: FileRecord): Required<HostFields> => ({
  ...loginOf(record),
  name: record.text('name'),
  host: record.text('host'),
  port: record.number('port'),
  osType: record.number('osType'),
  credentialId: record.text('credentialId', '0'),
  proxyType: record.number('proxyType'),
  proxyId: record.text('proxyId', '0'),
  jumpId: record.text('jumpId', '0'),
  mapDrive: record.number('mapDrive'),
  videoAudio: record.number('videoAudio'),
  iconName: record.text('iconName'),
  remark: record.text('remark'),
  homeDir: record.text('homeDir', '/'),
  groupId: record.text('groupId'),
});
