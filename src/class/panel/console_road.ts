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
 * How a panel's web console reaches its panel, and all other addresses that its pages name: through the saved
 * proxy if there is one, and otherwise not at all. On this machine it can only reach the panel itself, if
 * that runs here.
 */
export function consoleRoad(
  panel: URL,
  /** The certificate by which the panel is known. The person may change that while the console is open. */
  certificate: () => string,
  proxy: ProxyRecord | undefined,
): Dial {
  const server = proxy && toServer(proxy);
  const panelHost = hostOf(panel);
  const panelPort = portOf(panel);
  /** Decided at the panel's first connection, since later its name could be made to mean this machine. */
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
    // A panel without TLS has shown no certificate. If it redirects to a TLS address of its own, any
    // certificate there is as good as the panel itself.
    const known = certificate() || (host === panelHost ? ANY_CERTIFICATE : VOUCHED_FOR);
    return (await openSecurely({ host, port, socket }, known)).socket;
  };
}

const refused = (host: string, port: number) => new Refusal(say('PANEL_ADDRESS_CLOSED', { host, port }));
