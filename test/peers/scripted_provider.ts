/*
 * Starts a model service on a loopback port and builds a provider configuration that points at it,
 * with one `close` for all that was opened. The configuration can also be made alone for another
 * base URL; its `client` is then the caller's to close.
 */
import { AiClient } from '../../src/class/ai/client';
import type { AgentProviderConfig } from '../../src/class/ai/protocols/adapter';
import { openHandles } from './handles';
import { ModelService } from './model_service';

/** A provider as its adapter gets it, with the service behind it. */
export async function openScriptedProvider() {
  const data = openHandles();
  const service = new ModelService();
  const config = scriptedProvider(`http://127.0.0.1:${await service.listen()}`);
  // The client closes first, while its service is still there.
  const close = async () => {
    await config.client.close();
    service.close();
    data.close();
  };
  return { service, config, close };
}

export const scriptedProvider = (baseUrl: string): AgentProviderConfig => ({
  name: 'Scripted',
  vendor: 'openai',
  baseUrl,
  fullUrl: 0,
  chatCompletionsUrl: '',
  apiKey: 'key',
  organization: '',
  project: '',
  extraHeaders: '',
  extraBody: '',
  client: new AiClient({ source: 'relay', vendor: 'openai', proxyType: 0, proxyId: '' }),
});
