import { computed, ref } from 'vue';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { t } from '../../locales';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import { useHostsStore } from '../../stores/hosts';
import { useSavedFtpStore } from '../../stores/saved_ftp';
import { useNewestAnswer } from '../../use_newest_answer';
import { treeNodes } from '../../widgets/lists/tree_walk';
import { ftpNodes, hostNodes, type ScopeNode, searchScope } from './scope_tree';
import { useLocalScope } from './use_local_scope';

/** The machines that the next task could act on, and those that the person has ticked so far. */
export function useScopeChoice() {
  const session = useAgentSession();
  const hosts = useHostsStore();
  const ftp = useSavedFtpStore();
  const reading = useNewestAnswer();
  /** What couldn't be read: `lists` are the names of the machines, `resources` those that a task can use. */
  const failure = ref<'lists' | 'resources'>();
  const ticked = ref(new Set<string>());

  const availableKeys = computed(
    () => new Set(session.availableResources.filter(session.resourceSelectable).map(agentResourceRefKey)),
  );
  const isAvailable = (one: AgentResourceRef) => availableKeys.value.has(agentResourceRefKey(one));

  const local = useLocalScope((key) => ticked.value.has(key));

  const servers = computed((): ScopeNode[] => [
    {
      key: 'section:terminal',
      title: t('aiAgentPanel.scope.sshServers'),
      children: hosts.tree ? hostNodes(hosts.tree, isAvailable) : [],
    },
    {
      key: 'section:ftp',
      title: t('aiAgentPanel.scope.ftpServers'),
      children: ftpNodes(ftp.tree, isAvailable),
    },
  ]);
  const resources = computed(() =>
    treeNodes([...local.section.value, ...servers.value]).filter(({ ref: resource }) => resource),
  );
  const chosen = computed(() =>
    resources.value.filter(({ key, disabled }) => !disabled && ticked.value.has(key)),
  );

  /** Starts with the machines that are chosen for the next task already. */
  async function begin(): Promise<void> {
    ticked.value = new Set(session.state.requestedRefs.map(agentResourceRefKey));
    await Promise.all([read(), local.readTools()]);
  }

  async function read(): Promise<void> {
    failure.value = undefined;
    const answers = Promise.all([hosts.reload(), ftp.reload(), session.refreshAvailableResources()]);
    const [hostList, siteList, areCurrent] = (await reading.ask(answers)) ?? [];
    if (areCurrent === false) failure.value = 'resources';
    else if (hostList?.ok === false || siteList?.ok === false) failure.value = 'lists';
  }

  const query = ref('');
  /** The rows of this machine that match the search. The one that looks for environments always stays. */
  const foundHere = computed(() =>
    local.section.value.map(({ children = [], ...section }) => ({
      ...section,
      children: children.filter((node) => !node.ref || searchScope([node], query.value).length > 0),
    })),
  );
  const found = computed(() => [...foundHere.value, ...searchScope(servers.value, query.value)]);

  return {
    query,
    /** The rows that match the search. */
    found,
    hasServers: computed(() => resources.value.some(({ ref: resource }) => resource?.kind !== 'local')),
    chosen,
    /** The keys of the ticked rows. */
    chosenKeys: computed({
      get: () => new Set(chosen.value.map(({ key }) => key)),
      set: (keys: Set<string> | undefined) => {
        ticked.value = keys ?? new Set();
      },
    }),
    unavailable: computed(() => resources.value.filter(({ unavailable }) => unavailable)),
    isReading: reading.isWaiting,
    failure,
    begin,
    read,
    leave: reading.forget,
  };
}
