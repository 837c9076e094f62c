import { execFileSync } from 'node:child_process';
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { type SshServer, type SshServerOptions, startSshServer } from '../../../test/peers/sshd';
import { knownHosts } from '../trust/known_hosts';
import { AgreedGroup } from './agreed_group';
import { logIn } from './connection';
import { baseOptions, type SshConnectOptions } from './options';

let handles: Handles;
let server: SshServer | undefined;
beforeAll(() => {
  handles = openHandles();
});
afterEach(() => server?.stop());
afterAll(() => handles.close());

/** Logs in and gives the steps of the handshake as text. */
async function logInTo(options: SshServerOptions, login: Partial<SshConnectOptions> = {}): Promise<string> {
  server = await startSshServer(options);
  const { host, port, user: username, privateKey, hostKey } = server;
  knownHosts().add({ host, port }, hostKey);
  let said = '';
  const trace = (line: string) => {
    said += `${line}\n`;
  };
  const connection = await logIn({ ...baseOptions(host, port), username, privateKey, trace, ...login });
  connection.close();
  return said;
}

const GROUP_14 = 'diffie-hellman-group14-sha1';

test.each<[string, SshServerOptions, string]>([
  [
    'an old device',
    {
      hostKeys: ['dsa'],
      config: [
        'KexAlgorithms diffie-hellman-group1-sha1',
        'Ciphers 3des-cbc',
        'MACs hmac-sha1',
        'HostKeyAlgorithms ssh-dss',
      ],
    },
    'diffie-hellman-group1-sha1',
  ],
  [
    'a server that offers to choose a group, and a fixed one',
    { config: [`KexAlgorithms diffie-hellman-group-exchange-sha256,${GROUP_14}`] },
    GROUP_14,
  ],
  ['a modern server', {}, 'curve25519-sha256'],
])('%s', async (_, options, exchange) => {
  expect(await logInTo(options)).toContain(`KEX algorithm: ${exchange}`);
});

test.each(['aes128-ctr', 'aes256-ctr'])(
  'the group that a server chooses for %s is not examined',
  async (cipher) => {
    const generateKeys = vi.spyOn(AgreedGroup.prototype, 'generateKeys');
    const exchange = 'diffie-hellman-group-exchange-sha256';
    const config = [`KexAlgorithms ${exchange}`, `Ciphers ${cipher}`];
    expect(await logInTo({ config })).toContain(`KEX algorithm: ${exchange}`);
    expect(generateKeys).toHaveBeenCalled();
  },
);

test('a server that takes RSA keys only with the longest signature', async () => {
  const file = join(handles.userData, 'key');
  // The server reads the public key file as its own user.
  chmodSync(handles.userData, 0o755);
  execFileSync('ssh-keygen', ['-q', '-t', 'rsa', '-N', '', '-f', file]);
  const config = [`AuthorizedKeysFile ${file}.pub`, 'PubkeyAcceptedAlgorithms rsa-sha2-512'];
  await expect(logInTo({ config }, { privateKey: readFileSync(file, 'utf8') })).resolves.toBeTruthy();
});
