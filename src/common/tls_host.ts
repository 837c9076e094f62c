import { isIP } from 'node:net';

/** The other side of a TLS connection must prove that it is this host. Only names are asked for, never addresses. */
export const proofOf = (host: string) => ({ host, ...(isIP(host) ? {} : { servername: host }) });
