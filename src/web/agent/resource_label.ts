import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef } from '../../types/agent_resource';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** The name that the person knows a resource by; of one that is gone, what is left of it. */
export function resourceLabel(ref: AgentResourceRef): string {
  const key = agentResourceRefKey(ref);
  const resource = useAgentSession().availableResources.find((one) => agentResourceRefKey(one) === key);
  if (resource) return resource.label;
  return ref.kind === 'local' ? t('aiAgentPanel.scope.localResources') : ref.connectionId;
}
