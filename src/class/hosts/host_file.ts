/** Exports and imports a file with the saved hosts and everything that they use. */
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { eachInSlices } from '../../common/slices';
import { Command, CommandGroup } from '../../entity/command';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import type { ImportedRecord } from '../../types/imported_record';
import { HostAuth, type HostFields, HostRoute } from '../../types/saved_host';
import { commandTree } from '../commands/command_tree';
import { addCommand } from '../commands/commands';
import { parentsFirst } from '../parents_first';
import { importProxies } from '../proxy/imported_proxies';
import { listProxies } from '../proxy/saved_proxies';
import { addEach, addReported, exportRecords, type FileRecord, importRecords } from '../storage/record_file';
import { ReplacedRecords } from '../storage/replaced_records';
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
 * reported for each host, after the saved records that hold something else now.
 */
export async function importHosts(): Promise<ImportedRecord[]> {
  const lists = await importRecords();
  if (lists.isEmpty('terminals')) throw new Refusal(say('HOST_IMPORT_EMPTY'));

  const replaced = new ReplacedRecords();
  await addEach(
    parentsFirst(lists.get('commandGroups'), idOf, parentOf),
    replaced.watch('COMMAND_GROUP_REPLACED', CommandGroup, (group) =>
      commandTree.addGroup(parentOf(group), group.text('name'), idOf(group)),
    ),
  );
  await addEach(
    lists.get('commands'),
    replaced.watch('COMMAND_REPLACED', Command, (command) => {
      const [name, value, groupId] = [command.text('name'), command.text('value'), command.text('groupId')];
      addCommand({ name, value, groupId }, idOf(command));
    }),
  );
  await importProxies(lists.get('proxies'), replaced);
  const logins = new Set<string>();
  await addEach(
    lists.get('credentials'),
    replaced.watch('CREDENTIAL_REPLACED', TerminalCredential, (credential) => {
      addCredential({ name: credential.text('name'), ...loginOf(credential) }, idOf(credential));
      logins.add(idOf(credential));
    }),
  );
  await addEach(
    parentsFirst(lists.get('groups'), idOf, parentOf),
    replaced.watch('GROUP_REPLACED', TermGroup, (group) =>
      addGroup(parentOf(group), group.text('name'), idOf(group)),
    ),
  );
  const hosts: (HostFields & { id: string })[] = [];
  await eachInSlices(parentsFirst(lists.get('terminals'), idOf, jumpHostOf), (host) => {
    hosts.push({ ...hostOf(host), id: idOf(host) });
  });
  const add = replaced.watch('HOST_REPLACED', Terminal, ({ id, ...fields }: (typeof hosts)[number]) => {
    // Otherwise the address in the file would get a password that is saved here.
    if (fields.auType === HostAuth.credential && !logins.has(fields.credentialId ?? ''))
      throw new Refusal(say('IMPORT_LACKS_CREDENTIAL'));
    addHost(fields, id);
  });
  const imported = await addReported(hosts, add);
  return [...replaced.results, ...imported];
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
