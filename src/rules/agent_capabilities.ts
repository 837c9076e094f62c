/** The abilities that an operation can require of the resource that it acts on. */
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

/** Abilities of the program itself that a run can use if the person has allowed them for it. */
export const AGENT_PLATFORM_CAPABILITIES = ['knowledge.web.search', 'knowledge.web.fetch'] as const;
export type AgentPlatformCapability = (typeof AGENT_PLATFORM_CAPABILITIES)[number];
