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
  /** What a task acts on there. Missing for what isn't saved, and so can't be reached again. */
  resource: AvailableAgentResource | undefined;
  isSaved: boolean;
}

/** The connection that the person works on: on screen, or, while the agent fills the window, where it came from. */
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

  /** Of this machine, only what the person has chosen. */
  function findLocal(): ActiveConnection | undefined {
    const [ref, ...others] = session.state.requestedRefs.filter(({ kind }) => kind === 'local');
    const resource = ref && others.length === 0 ? findResource(ref) : undefined;
    return resource && { key: agentResourceRefKey(resource), name: resource.label, resource, isSaved: true };
  }

  return { activeConnection, isLocalWorkspace };
}
