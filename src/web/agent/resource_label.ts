import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef } from '../../types/agent_resource';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** The name that the person knows a resource by; of one that is gone, what is left of it. */
export function resourceLabel(ref: AgentResourceRef): string {
  const key = agentResourceRefKey(ref);
  const resource = useAgentSession().availableResources.find((one) => agentResourceRefKey(one) === key);
  if (ref.kind !== 'local') return resource?.label ?? ref.connectionId;
  // A shell's name alone doesn't say whose it is.
  return resource
    ? t('aiAgentPanel.scope.onThisComputer', { name: resource.label })
    : t('aiAgentPanel.scope.localResources');
}
