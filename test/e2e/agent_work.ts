import type { HostAccess } from '../../src/types/saved_host';

/**
 * Runs in the page: saves the scripted models as the AI service, and a server as the host "web", so that the agent has
 * what to think with and where to work.
 */
export async function saveAgentWork({
  baseUrl,
  host,
}: {
  baseUrl: string;
  host?: HostAccess;
}): Promise<void> {
  const provider = await window.aiProvider.add({
    name: 'Scripted',
    vendor: 'anthropic',
    source: 'relay',
    relayTemplateId: 'manual-relay',
    apiKey: 'key',
    enabled: 1,
    baseUrl,
  });
  if (!provider.ok) throw new Error(provider.error);
  await window.aiProvider.modelSelect(provider.data.id, [{ model: 'claude-opus-4-5' }]);
  if (host) await window.terminal.add({ name: 'web', osType: 0, ...host }, 'web');
}
