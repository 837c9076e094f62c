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
  /** Absent for a failure that names none. */
  code?: string;
  message: string;
}

/**
 * What every part of the agent's session reads, and the panel draws. Records and lists are replaced, never changed:
 * Vue looks only at the members of this object, and at the entries of its maps.
 */
export function newAgentState() {
  return shallowReactive({
    /** All that the panel begins with has been read. */
    available: false,
    loading: false,
    /** What the last call that failed said. */
    error: undefined as AgentError | undefined,

    panelOpen: false,
    panelView: 'conversation' as 'conversation' | 'history' | 'archived',

    /** Every provider that the agent could work with. */
    configuredProviders: [] as AiProviderView[],
    /** Why the account's own provider has got no model. */
    accountModelError: '',
    accountModelSyncing: false,
    providerSelectionPending: false,
    permissionModePending: false,
    /** What the next task may act on. */
    requestedRefs: [] as AgentResourceRef[],
    /** Where the next task begins in an environment of this machine, by its key; at home where none is given. */
    localDirectories: shallowReactive(new Map<string, LocalDirectoryIntent>()),
    /**
     * Whether the person has chosen some, or none. Otherwise a new conversation has the connection on screen, and any
     * other one what its last task had.
     */
    resourceSelectionSource: 'auto' as 'auto' | 'manual' | 'cleared',
    /** The latest connection that was on screen. */
    workedOnKey: '',

    /** Missing until the person has asked for it. */
    localEnvironmentCatalog: undefined as LocalAgentEnvironmentCatalog | undefined,
    localEnvironmentLoading: false,
    localEnvironmentError: undefined as string | undefined,
    revokingLocalExecutions: false,

    /** In the order in which they are shown. */
    conversations: [] as AgentConversationDTO[],
    /** There may be older ones than those read by now. */
    hasMoreConversations: true,
    archivedConversations: [] as AgentConversationDTO[],
    hasMoreArchived: true,
    loadingArchived: false,
    restoringConversationId: '',
    archivingConversationId: '',
    deletingConversationId: '',
    bulkPending: false,

    runsById: shallowReactive(new Map<string, AgentRunDTO>()),
    /** The ids of its runs that are read by now, oldest first. */
    runsByConversation: shallowReactive(new Map<string, readonly string[]>()),
    /** Conversations with older runs than those read by now. */
    conversationsWithOlderRuns: shallowReactive(new Set<string>()),
    snapshotsByRun: shallowReactive(new Map<string, AgentRunSnapshot>()),
    /** In order and without gaps. Each list grows: whoever reads it is told. */
    eventsByRun: shallowReactive(new Map<string, AgentEventDTO[]>()),

    /** Runs of which the latest reading has failed: what is known of them may be old. */
    unreadRuns: shallowReactive(new Set<string>()),

    activeConversationId: '',
    /** The active one where it stands in neither list, since it is older than what is read of them. */
    unlistedConversation: undefined as AgentConversationDTO | undefined,
    loadingConversationId: '',
    /** The text not sent yet of each conversation; the empty id stands for the new one. */
    drafts: shallowReactive(new Map<string, string>()),
    submitting: false,
    preparingLocalContext: false,
    stoppingRunId: '',
    decidingApprovalId: '',
    /** Set when the person asks for what waits for them: its card comes into sight, and this is emptied. */
    revealedRunId: '',
  });
}
export type AgentState = ReturnType<typeof newAgentState>;
