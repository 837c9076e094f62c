import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { hostOf, portOf } from '../../common/url_target';
import type { Dial } from '../../shell/types';
import type { ProxyRecord } from '../../types/saved_proxy';
import { toServer } from '../proxy/saved_proxies';
import { ANY_CERTIFICATE, openSecurely, VOUCHED_FOR } from '../trust/certificate';
import { connectTo } from './connect';
import { addressForProxy, isOwnMachine } from './own_machine';

/**
 * How a panel's web console reaches its panel, and whatever else its pages name: through the saved proxy, if there
 * is one, or not at all. Nothing of this machine is in reach but the panel itself, should it run here.
 */
export function consoleRoad(
  panel: URL,
  /** The known one, which the person may change while the console is open. */
  certificate: () => string,
  proxy: ProxyRecord | undefined,
): Dial {
  const server = proxy && toServer(proxy);
  const panelHost = hostOf(panel);
  const panelPort = portOf(panel);
  /** As its first connection shows: later, its name may mean this machine. */
  let isPanelHere: boolean | undefined;

  return async ({ host, port, isSecure }) => {
    const isPanel = host === panelHost && port === panelPort;
    const address = server && !isPanel ? await addressForProxy(server.host, host, port) : host;
    if (!address || (!isPanel && isOwnMachine(address))) throw refused(host, port);
    const socket = await connectTo(address, port, server);
    const isHere = !server && isOwnMachine(socket.remoteAddress ?? '');
    if (isPanel) isPanelHere ??= isHere;
    if (isHere && !(isPanel && isPanelHere)) {
      socket.destroy();
      throw refused(host, port);
    }
    if (!isSecure) return socket;
    // A panel without TLS has shown none; where it leads to one of its own, that is as good as the panel itself.
    const known = certificate() || (host === panelHost ? ANY_CERTIFICATE : VOUCHED_FOR);
    return (await openSecurely({ host, port, socket }, known)).socket;
  };
}

const refused = (host: string, port: number) => new Refusal(say('PANEL_ADDRESS_CLOSED', { host, port }));
