import { isIP } from 'node:net';

/**
 * Options that make the other side of a TLS connection prove that it is this host. `servername` can only be a
 * name, never an address.
 */
export const proofOf = (host: string) => ({ host, ...(isIP(host) ? {} : { servername: host }) });
