import { shallowReactive } from 'vue';
import type {
  AgentConversationDTO,
  AgentEventDTO,
  AgentRunDTO,
  AgentRunSnapshot,
} from '../../../types/agent_contract';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { AiProviderView } from '../../../types/ai_provider';
import type { LocalAgentEnvironmentCatalog } from '../../../types/local_agent_environment';
import type { LocalDirectoryIntent } from '../../../types/local_agent_session';

interface AgentError {
  /** Missing for a failure without a code. */
  code?: string;
  message: string;
}

/**
 * The state that all parts of the agent's session share, and that the panel draws. Replace records and lists
 * instead of changing them: Vue only watches the members of this object and the entries of its maps.
 */
export function newAgentState() {
  return shallowReactive({
    /** Whether everything that the panel needs at first has been read. */
    available: false,
    loading: false,
    /** The message of the last call that failed. */
    error: undefined as AgentError | undefined,

    panelOpen: false,
    panelView: 'conversation' as 'conversation' | 'history' | 'archived',

    /** All providers that the agent could work with. */
    configuredProviders: [] as AiProviderView[],
    /** Why the account's own provider got no model. */
    accountModelError: '',
    accountModelSyncing: false,
    providerSelectionPending: false,
    permissionModePending: false,
    /** What the next task may act on. */
    requestedRefs: [] as AgentResourceRef[],
    /**
     * The folder in which the next task begins in an environment of this machine, by the environment's key.
     * Without an entry, that is the home folder.
     */
    localDirectories: shallowReactive(new Map<string, LocalDirectoryIntent>()),
    /**
     * Whether the person has chosen what tasks act on, or chosen nothing. With "auto", a new conversation
     * uses the connection on screen, and any other one what its last task had.
     */
    resourceSelectionSource: 'auto' as 'auto' | 'manual' | 'cleared',
    /** What the task acts on that is written for a new conversation and not sent yet. */
    writtenFor: undefined as { refs: AgentResourceRef[]; source: 'auto' | 'manual' | 'cleared' } | undefined,
    /** The key of the connection that was last on screen. */
    workedOnKey: '',

    /** The shells of this machine. Missing until the person has asked for them. */
    localEnvironmentCatalog: undefined as LocalAgentEnvironmentCatalog | undefined,
    localEnvironmentLoading: false,
    localEnvironmentError: undefined as string | undefined,
    revokingLocalExecutions: false,

    /** In the order in which the list shows them. */
    conversations: [] as AgentConversationDTO[],
    /** Whether there may be older conversations than those that are loaded. */
    hasMoreConversations: true,
    archivedConversations: [] as AgentConversationDTO[],
    hasMoreArchived: true,
    loadingArchived: false,
    restoringConversationId: '',
    archivingConversationId: '',
    deletingConversationId: '',
    bulkPending: false,

    runsById: shallowReactive(new Map<string, AgentRunDTO>()),
    /** The ids of each conversation's loaded runs, oldest first. */
    runsByConversation: shallowReactive(new Map<string, readonly string[]>()),
    /** Conversations that have older runs than the loaded ones. */
    conversationsWithOlderRuns: shallowReactive(new Set<string>()),
    snapshotsByRun: shallowReactive(new Map<string, AgentRunSnapshot>()),
    /**
     * The events of each run, in order and without gaps. The lists grow in place, and Vue tells their
     * readers.
     */
    eventsByRun: shallowReactive(new Map<string, AgentEventDTO[]>()),

    /** Runs that could not be read the last time, so that what is known of them may be old. */
    unreadRuns: shallowReactive(new Set<string>()),

    activeConversationId: '',
    /** The active conversation if it is in neither list, because it is older than the loaded ones. */
    unlistedConversation: undefined as AgentConversationDTO | undefined,
    loadingConversationId: '',
    /** What is typed for each conversation and not sent yet. The empty id stands for the new conversation. */
    drafts: shallowReactive(new Map<string, string>()),
    submitting: false,
    preparingLocalContext: false,
    stoppingRunId: '',
    decidingApprovalId: '',
    /**
     * The run that waits for the person, after they have asked to see it. When its card is in sight, this is
     * emptied.
     */
    revealedRunId: '',
  });
}
export type AgentState = ReturnType<typeof newAgentState>;
