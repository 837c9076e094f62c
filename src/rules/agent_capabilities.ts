/** What an operation needs of the resource that it acts on. Each is compared as the exact text. */
export const AGENT_CAPABILITIES = [
  'resource.context',
  'command.exec',
  'command.lookup',
  'file.list',
  'file.stat',
  'file.read',
  'file.search',
  'file.write',
  'file.write.atomic',
  'file.rename',
  'file.delete',
  'file.chmod',
  'artifact.upload',
  'system.snapshot',
  'process.list',
  'process.inspect',
  'process.signal',
  'network.status',
  'network.ports',
  'network.probe',
  'service.systemd.status',
  'service.systemd.logs',
  'service.systemd.action',
  'package.query',
  'package.install',
  'storage.usage',
  'container.context',
  'container.list',
  'container.inspect',
  'container.logs',
  'container.stats',
  'container.lifecycle',
  'container.image.list',
] as const;
export type AgentCapability = (typeof AGENT_CAPABILITIES)[number];

export function hasAgentCapabilities(
  resource: { capabilities: readonly AgentCapability[] },
  required: readonly AgentCapability[] = [],
): boolean {
  return required.every((capability) => resource.capabilities.includes(capability));
}

/** What the program itself offers to a run, where the person has allowed it for that run. */
export const AGENT_PLATFORM_CAPABILITIES = ['knowledge.web.search', 'knowledge.web.fetch'] as const;
export type AgentPlatformCapability = (typeof AGENT_PLATFORM_CAPABILITIES)[number];
