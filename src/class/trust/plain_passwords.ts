import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { knownServers, type ServerAddress } from './known_hosts';
import { askToSendPlainly } from './notices';
import { isThisMachine } from './private_address';

/** Under which a server stands in the store. */
const UNENCRYPTED = 'unencrypted';

/** Asks once for each server whether a password may travel there as plain text; fails unless it may. */
export async function requirePlainPassword(address: ServerAddress, signal: AbortSignal): Promise<void> {
  // Nobody listens on that line, and a tunnel may begin there.
  if (!address.road && isThisMachine(address.host)) return;
  const store = knownServers();
  if (store.find(address).some(({ type }) => type === UNENCRYPTED)) return;
  const remember = () => store.add(address, Buffer.from('yes'), UNENCRYPTED);
  const agreed = await askToSendPlainly(address, remember, signal);
  signal.throwIfAborted();
  if (!agreed) throw new Refusal(say('UNENCRYPTED_REFUSED'));
}
