import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import SSHConfig, { type Directive, LineType, type Section } from 'ssh-config';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { ImportedRecord } from '../../types/imported_record';
import type { HostFields } from '../../types/saved_host';
import { HostAuth, HostRoute, HostSystem } from '../../types/saved_host';
import { SSHKeyLoader } from '../ssh/key_loader';
import { chooseImport } from '../storage/record_file';
import { addHosts } from './host_file';

const SSH_PORT = 22;

interface HostBlock {
  name: string;
  host: string;
  /** 0 where the file names none that is a number. */
  port: number;
  user: string;
  identityFile: string;
}

/** Adds the hosts of an OpenSSH client configuration, each with its private key. */
export async function importSshConfig(): Promise<ImportedRecord[]> {
  // Most dialogs hide this folder from those who don't begin in it.
  const folder = join(homedir(), '.ssh');
  const startFolder = existsSync(folder) ? folder : undefined;
  const filter = { name: say('SSH_CONFIG_FILE'), extensions: ['conf', 'config', '*'] };
  const blocks = readHostBlocks(await chooseImport(say('IMPORT_SSH_CONFIG'), filter, startFolder));
  if (blocks.length === 0) throw new Refusal(say('SSH_CONFIG_EMPTY'));
  // A key that is missing stops everything, before the first host is added.
  const hosts: HostFields[] = [];
  for (const { identityFile, ...block } of blocks) {
    const privateKey = (await SSHKeyLoader.loadPrivateKey(identityFile)) ?? '';
    hosts.push({
      ...block,
      privateKey,
      auType: HostAuth.privateKey,
      proxyType: HostRoute.direct,
      osType: HostSystem.linux,
    });
  }
  return addHosts(hosts);
}

/** Each `Host` block by itself: what other blocks, matches and included files would add is not taken over. */
function readHostBlocks(text: string): HostBlock[] {
  return directives(parse(text))
    .filter((line): line is Section => /^host$/i.test(line.param) && line.value !== '*')
    .map(readBlock);
}

function parse(text: string): SSHConfig {
  try {
    return SSHConfig.parse(text);
  } catch (error) {
    throw new Refusal(say('SSH_CONFIG_INVALID', { reason: reasonOf(error) }));
  }
}

function readBlock(section: Section): HostBlock {
  const block = { name: patternsOf(section)[0] ?? '', host: '', port: SSH_PORT, user: '', identityFile: '' };
  for (const line of directives(section.config)) {
    const [first = '', ...others] = wordsOf(line);
    switch (line.param.toLowerCase()) {
      case 'hostname':
        block.host = first;
        break;
      case 'port':
        block.port = others.length > 0 ? SSH_PORT : Number.parseInt(first, 10) || 0;
        break;
      case 'user':
        block.user = first;
        break;
      case 'identityfile':
        block.identityFile = first;
        break;
    }
  }
  return block;
}

const directives = (config: SSHConfig): Directive[] =>
  config.filter((line): line is Directive => line.type === LineType.DIRECTIVE);

/** The parser takes the patterns of a `Host` line apart, and nothing else that is read here. */
const patternsOf = ({ value }: Directive): string[] =>
  typeof value === 'string' ? [value] : value.map((part) => part.val);

const wordsOf = (line: Directive): string[] =>
  line.quoted ? patternsOf(line) : patternsOf(line).flatMap((value) => value.split(/\s+/));
