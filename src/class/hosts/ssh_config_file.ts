import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { tellFailure } from '../../common/tell_failure';
import type { ImportedRecord } from '../../types/imported_record';
import { HostAuth, type HostFields, HostRoute, HostSystem } from '../../types/saved_host';
import { SSHKeyLoader } from '../ssh/key_loader';
import { addReported, chooseImport } from '../storage/record_file';
import { hostsOfLogin } from './host_checks';
import { addHost } from './hosts';
import { type ConfiguredServer, readSshConfig } from './ssh_config';

interface FoundHost extends HostFields {
  user: string;
  /** The jump host through which the server will be reached. */
  jump?: FoundHost;
  /** The reason why the server can't be added; empty if it can. */
  problem: string;
}

/** Adds the servers of an OpenSSH client configuration, with their private keys and jump hosts. */
export async function importSshConfig(): Promise<ImportedRecord[]> {
  // The dialog begins in this folder, since most dialogs don't show hidden folders.
  const folder = join(homedir(), '.ssh');
  const startFolder = existsSync(folder) ? folder : undefined;
  const filter = { name: say('SSH_CONFIG_FILE'), extensions: ['conf', 'config', '*'] };
  const text = await chooseImport(say('IMPORT_SSH_CONFIG'), filter, startFolder);
  const servers = await readSshConfig(text);
  if (servers.length === 0) throw new Refusal(say('SSH_CONFIG_EMPTY'));

  const found = await Promise.all(servers.map(readHost));
  // Jump hosts are added before the servers that need them.
  const jumps = new Set(found.map(({ jump, problem }) => jump && !problem && loginOf(jump)));
  const isJump = (host: FoundHost) => Number(jumps.has(loginOf(host)));
  const hosts = found.toSorted((one, other) => isJump(other) - isJump(one));
  const records = await addReported(hosts, (host) => void add(host));
  return records.map((record, index) => ({ ...record, name: hosts[index]?.name }));
}

const loginOf = ({ host, port, user }: FoundHost) => JSON.stringify([host, port, user]);

async function readHost({ name, host, port, user, ...more }: ConfiguredServer): Promise<FoundHost> {
  const [jump, another] = more.jumps.toReversed();
  const isFar = another ?? jump?.jumps[0];
  const found = { name, host, port, user, osType: HostSystem.linux, auType: HostAuth.privateKey };
  const way = jump && { jump: await readHost(jump) };
  if (more.proxyCommand)
    return { ...found, problem: say('SSH_CONFIG_COMMAND', { command: more.proxyCommand }) };
  if (isFar) return { ...found, ...way, problem: say('SSH_CONFIG_LONG_WAY') };
  try {
    const privateKey = await readKey(more.identityFiles);
    // For a server without a key, the password is asked for when it connects.
    const auType = privateKey ? HostAuth.privateKey : HostAuth.password;
    return { ...found, ...way, auType, privateKey, problem: '' };
  } catch (error) {
    return { ...found, ...way, problem: tellFailure(error) };
  }
}

async function readKey(files: string[]): Promise<string> {
  const [first] = files;
  return (await SSHKeyLoader.loadPrivateKey(files.find((file) => existsSync(file)) ?? first)) ?? '';
}

function add({ jump, problem, ...fields }: FoundHost): string {
  if (problem) throw new Refusal(problem);
  const way = jump
    ? { proxyType: HostRoute.jumpHost, jumpId: savedId(jump) }
    : { proxyType: HostRoute.direct };
  return addHost({ ...fields, ...way }).id;
}

/**
 * The id of the saved jump host. The configuration doesn't say which of several hosts with the same address
 * is meant, so one that is reached directly is preferred.
 */
function savedId(jump: FoundHost): string {
  const saved = hostsOfLogin(requireHandle('dataSource'), jump, jump.user);
  const found = saved.find(({ proxyType }) => proxyType === HostRoute.direct) ?? saved[0];
  return found?.id ?? add(jump);
}
