import { computed } from 'vue';
import { useRoute, useRouter } from 'vue-router';
import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef, AvailableAgentResource } from '../../types/agent_resource';
import { useAgentSession } from '../stores/agent_session/agent_session';
import { useFtpStore } from '../stores/ftp';
import { useHostsStore } from '../stores/hosts';
import { useSavedFtpStore } from '../stores/saved_ftp';
import { useTerminalStore } from '../stores/terminal';

interface ActiveConnection {
  key: string;
  name: string;
  /**
   * The machine that a task would act on. It is missing for a connection that isn't saved, since a task
   * couldn't reach its server again.
   */
  resource: AvailableAgentResource | undefined;
  isSaved: boolean;
}

/**
 * The connection that the person is working on. It is the one on screen or, while the agent fills the window,
 * the one on the screen before.
 */
export function useActiveConnection() {
  const route = useRoute();
  const router = useRouter();
  const session = useAgentSession();
  const terminal = useTerminalStore();
  const ftp = useFtpStore();
  const hosts = useHostsStore();
  const savedFtp = useSavedFtpStore();

  const screen = computed(() => {
    const { from } = route.query;
    return route.name === 'aiAgent' && typeof from === 'string' ? router.resolve(from).name : route.name;
  });
  const isLocalWorkspace = computed(() => screen.value === 'terminal' && terminal.activeResource === 'local');

  function findResource(ref: AgentResourceRef): AvailableAgentResource | undefined {
    const key = agentResourceRefKey(ref);
    return session.availableResources.find(
      (one) => agentResourceRefKey(one) === key && session.resourceSelectable(one),
    );
  }

  const activeConnection = computed((): ActiveConnection | undefined => {
    if (isLocalWorkspace.value) return findLocal();
    const isFtp = screen.value === 'ftp';
    const open = isFtp
      ? ftp.findConnection(ftp.ftpKey)
      : screen.value === 'terminal' && terminal.findServer(terminal.serverKey);
    if (!open) return undefined;
    const { id, name } = open;
    const kind = isFtp ? 'ftp' : 'terminal';
    const isSaved = (isFtp ? savedFtp : hosts).byId.has(id);
    return { key: `${kind}:${id}`, name, resource: findResource({ kind, connectionId: id }), isSaved };
  });

  /** The environment of this machine that the person has chosen, if there is just one. */
  function findLocal(): ActiveConnection | undefined {
    const [ref, ...others] = session.state.requestedRefs.filter(({ kind }) => kind === 'local');
    const resource = ref && others.length === 0 ? findResource(ref) : undefined;
    return resource && { key: agentResourceRefKey(resource), name: resource.label, resource, isSaved: true };
  }

  return { activeConnection, isLocalWorkspace };
}
