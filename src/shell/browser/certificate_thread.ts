/**
 * Worker thread that creates one certificate and ends. The library for it takes a third of a second to load.
 */
import { parentPort } from 'node:worker_threads';
import selfsigned from 'selfsigned';

export interface OwnCertificate {
  key: string;
  cert: string;
}

async function make(): Promise<OwnCertificate> {
  const made = await selfsigned.generate([{ name: 'commonName', value: 'view' }], { keyType: 'ec' });
  return { key: made.private, cert: made.cert };
}

void make().then((made) => parentPort?.postMessage(made));
