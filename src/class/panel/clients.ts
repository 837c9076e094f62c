/** Keeps one client for each saved panel, so that all callers share its binding. */
import { eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { Panel } from '../../entity/panel';
import { PanelClient } from './client';
import type { CertificateMemory, PanelCredentials } from './request';

const clients = new Map<string, PanelClient>();

/**
 * Gives the panel's client. If its address or key has changed, the old client is ended with all its requests.
 */
export function clientOf(panel: PanelCredentials & { id: string }): PanelClient {
  const cached = clients.get(panel.id);
  if (cached?.matches(panel)) return cached;
  cached?.dispose();
  const client = new PanelClient(panel, savedCertificate(panel.id));
  clients.set(panel.id, client);
  return client;
}

export function forgetClients(ids: string[]): void {
  for (const id of ids) {
    clients.get(id)?.dispose();
    clients.delete(id);
  }
}

/**
 * Asks a panel to let this machine in, and gives the certificate that it has shown. If no authority vouches
 * for the certificate, the person is asked.
 */
export async function bindAnew(credentials: PanelCredentials): Promise<string> {
  let certificate = '';
  const client = new PanelClient(credentials, {
    known: () => certificate,
    remember: (shown) => {
      certificate = shown;
    },
  });
  try {
    await client.rebind();
    return certificate;
  } finally {
    client.dispose();
  }
}

export function savedCertificate(id: string): CertificateMemory {
  return {
    known() {
      const { certificate } = Panel;
      const row = requireHandle('dataSource')
        .select({ certificate })
        .from(Panel)
        .where(eq(Panel.id, id))
        .get();
      return row?.certificate ?? '';
    },
    // Written directly, so that the panel's time of change stays: no person has changed it.
    remember(certificate) {
      requireHandle('dataSource').update(Panel).set({ certificate }).where(eq(Panel.id, id)).run();
    },
  };
}
