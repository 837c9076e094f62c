import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { knownServers, type ServerAddress } from './known_hosts';
import { askToSendPlainly } from './notices';
import { isThisMachine } from './private_address';

/** The type that the store uses for servers that may get a plain password. */
const UNENCRYPTED = 'unencrypted';

/** Asks once for each server whether a password may be sent there as plain text. Throws if it may not. */
export async function requirePlainPassword(address: ServerAddress, signal: AbortSignal): Promise<void> {
  // Nobody can listen within this machine, where a tunnel may begin.
  if (!address.road && isThisMachine(address.host)) return;
  const store = knownServers();
  if (store.find(address).some(({ type }) => type === UNENCRYPTED)) return;
  const remember = () => store.add(address, Buffer.from('yes'), UNENCRYPTED);
  const agreed = await askToSendPlainly(address, remember, signal);
  signal.throwIfAborted();
  if (!agreed) throw new Refusal(say('UNENCRYPTED_REFUSED'));
}
