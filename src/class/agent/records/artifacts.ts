import { common, newId } from '../../../common/common';
import { DEFAULT_AGENT_HISTORY } from '../../../rules/agent_history';
import { SETTING_RULES } from '../../../rules/settings';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import type {
  AgentArtifactInfo,
  AgentArtifactPage,
  AgentArtifactSearch,
  ArtifactOrigin,
  ArtifactTextOptions,
} from './artifact_texts';
import { workWithTexts } from './long_texts';
import type { AgentArtifactDescriptor, AgentArtifactWriter, StoredToolResult } from './tool_observation';

const DAY_MS = 24 * 60 * 60 * 1000;
const LIFE_SETTING = 'app.agent.history.artifactTtlDays';

/**
 * Long results and texts of a run. Its model is shown only their ends, and reads more when it wants to. The
 * other runs of its conversation can read them, too, but nobody else.
 */
export class DatabaseAgentArtifactStore implements AgentArtifactWriter {
  storeToolResult(
    runId: string,
    toolCallId: string,
    result: AgentToolResult,
    maxInlineChars: number,
  ): Promise<StoredToolResult> {
    return workWithTexts('storeToolResult', newOrigin(runId, toolCallId), result, maxInlineChars);
  }

  storeText(
    runId: string,
    toolCallId: string,
    content: string,
    options?: ArtifactTextOptions,
  ): Promise<AgentArtifactDescriptor> {
    return workWithTexts('storeText', newOrigin(runId, toolCallId), content, options);
  }

  list(runId: string): Promise<AgentArtifactInfo[]> {
    return workWithTexts('listArtifacts', runId);
  }

  read(runId: string, id: string, offset = 0, limit = 0): Promise<AgentArtifactPage> {
    return workWithTexts('readArtifact', runId, id, offset, limit);
  }

  /** Reads any artifact, even if no model may read it. */
  readForPerson(runId: string, id: string, offset = 0, limit = 0): Promise<AgentArtifactPage> {
    return workWithTexts('readArtifact', runId, id, offset, limit, true);
  }

  search(runId: string, query: string, id?: string, limit = 0): Promise<AgentArtifactSearch> {
    return workWithTexts('searchArtifacts', runId, query, id, limit);
  }
}

function newOrigin(runId: string, toolCallId: string): ArtifactOrigin {
  return { id: newId(), runId, toolCallId, expiresAt: artifactExpiresAt() };
}

/** When an artifact expires that is stored now. Later changes of the setting don't matter to it. */
export function artifactExpiresAt(): string {
  const days = Number(common.store?.get(LIFE_SETTING));
  const isValid = SETTING_RULES.get(LIFE_SETTING)?.accepts(days);
  return new Date(
    Date.now() + (isValid ? days : DEFAULT_AGENT_HISTORY.artifactTtlDays) * DAY_MS,
  ).toISOString();
}
