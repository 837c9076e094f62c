/** The file that carries the saved FTP connections, and all that they use, to another installation. */
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { FtpConnection, FtpGroup } from '../../entity/ftp';
import type { ImportedRecord } from '../../types/imported_record';
import type { FtpFields } from '../../types/saved_ftp';
import { parentsFirst } from '../parents_first';
import { importProxies } from '../proxy/imported_proxies';
import { listProxies } from '../proxy/saved_proxies';
import { addEach, addReported, exportRecords, type FileRecord, importRecords } from '../storage/record_file';
import { ReplacedRecords } from '../storage/replaced_records';
import { ftpTree } from './connection_tree';
import { addFtpConnection } from './connections';

export function exportFtp(passphrase: string): Promise<void> {
  return exportRecords('ftp', passphrase, () => ({
    proxies: listProxies(),
    groups: ftpTree.listGroups(),
    connections: ftpTree.listRecords(),
  }));
}

/**
 * Adds what the file holds, with the ids from there. The connections are reported one by one, after the saved
 * records that hold something else now.
 */
export async function importFtp(): Promise<ImportedRecord[]> {
  const lists = await importRecords();
  if (lists.isEmpty('connections')) throw new Refusal(say('FTP_IMPORT_EMPTY'));
  const replaced = new ReplacedRecords();
  await importProxies(lists.get('proxies'), replaced);
  await addEach(
    parentsFirst(lists.get('groups'), idOf, parentOf),
    replaced.watch('GROUP_REPLACED', FtpGroup, (group) =>
      ftpTree.addGroup(parentOf(group), group.text('name'), idOf(group)),
    ),
  );
  const connections = lists.get('connections').map((record) => ({ ...fieldsOf(record), id: idOf(record) }));
  const add = ({ id, ...fields }: (typeof connections)[number]) => void addFtpConnection(fields, id);
  const imported = await addReported(connections, replaced.watch('HOST_REPLACED', FtpConnection, add));
  return [...replaced.results, ...imported];
}

const idOf = (record: FileRecord) => record.text('id');
const parentOf = (group: FileRecord) => group.text('parentId');

const fieldsOf = (record: FileRecord) =>
  ({
    name: record.text('name'),
    host: record.text('host'),
    port: record.number('port'),
    user: record.text('user'),
    pass: record.text('pass'),
    anonymous: record.number('anonymous'),
    secure: record.number('secure'),
    // A connection without a time-out in the file gets the usual one.
    timeout: record.number('timeout') || undefined,
    keepAlive: record.number('keepAlive'),
    keepAliveInterval: record.number('keepAliveInterval'),
    ipProtocol: record.number('ipProtocol'),
    groupId: record.text('groupId'),
    proxyType: record.number('proxyType'),
    proxyId: record.text('proxyId'),
    remark: record.text('remark'),
  }) satisfies Record<keyof FtpFields, unknown>;
