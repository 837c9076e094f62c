/** What the thread for long texts does with artifacts, which can be megabytes long. */

import { and, asc, eq, getTableColumns, ne, sql } from 'drizzle-orm';
import { sha256 } from '../../../common/digest';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { insertRow } from '../../database/rows';
import { holdsRedactionMark, redactPage, textAhead } from '../policy/redaction';
import { AgentRefusal } from '../refusal';
import { boundedCount, countToSkip } from './bounded_count';
import { isOfConversation } from './conversation_runs';
import { agentDatabase, withAgentTransaction } from './database';
import {
  type AgentArtifactDescriptor,
  createPreview,
  observe,
  type StoredToolResult,
} from './tool_observation';

export const artifactTexts = { storeToolResult, storeText, listArtifacts, readArtifact, searchArtifacts };

const DEFAULT_MAX_BYTES = 8 * 1024 * 1024;
const { artifactPageChars: MAX_PAGE_CHARS } = AGENT_LIMITS;
const MAX_QUERY_CHARS = 256;
const MAX_HITS = 50;
const CHARS_BEFORE_HIT = 120;
const CHARS_AFTER_HIT = 180;

/**
 * The type of texts that the person reads before they decide on a call. No model ever gets them from here.
 */
export const SHOWN_TEXT = 'shown_text';

const { content: _, ...infoColumns } = getTableColumns(AgentArtifact);
const oldestFirst = [asc(sql`${AgentArtifact}.rowid`)];

export type AgentArtifactInfo = Omit<typeof AgentArtifact.$inferSelect, 'content'>;
/** What the main process says of a new artifact. */
export type ArtifactOrigin = Pick<AgentArtifactInfo, 'id' | 'runId' | 'toolCallId' | 'expiresAt'>;

export interface ArtifactTextOptions {
  type?: string;
  mimeType?: string;
  maxBytes?: number;
}

export interface AgentArtifactPage {
  id: string;
  type: string;
  offset: number;
  nextOffset: number;
  done: boolean;
  totalChars: number;
  content: string;
}

export interface AgentArtifactSearch {
  query: string;
  matches: { artifactId: string; type: string; offset: number; preview: string }[];
  /** Whether there may be more matches. */
  truncated: boolean;
  /** Says that a part of the searched texts was never kept; absent if all of them are whole. */
  incomplete?: string;
}

function storeToolResult(
  origin: ArtifactOrigin,
  result: AgentToolResult,
  maxInlineChars: number,
): StoredToolResult {
  let kept: Pick<StoredToolResult, 'artifact' | 'isRedacted'> = {};
  // The text that is kept has its secrets taken out, so that the model reads the rest by the same rules as
  // the beginning.
  const observation = observe(result, maxInlineChars, (json) => {
    const artifact = store(origin, json, 'tool_result', 'application/json');
    kept = { artifact, isRedacted: holdsRedactionMark(json) };
    const { id, contentChars } = artifact;
    return { id, contentChars, truncated: true };
  });
  return { observation, ...kept };
}

/** Stores a text as it is: copying and comparing files needs every letter. */
function storeText(
  origin: ArtifactOrigin,
  content: unknown,
  { type = 'text', mimeType = 'text/plain', maxBytes = DEFAULT_MAX_BYTES }: ArtifactTextOptions = {},
): AgentArtifactDescriptor {
  if (typeof content !== 'string') throw new Refusal('Artifact content must be text');
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1 || Buffer.byteLength(content) > maxBytes)
    throw new Refusal(`Artifact content exceeds ${maxBytes} bytes`);
  return store(origin, content, type, mimeType);
}

function store(
  origin: ArtifactOrigin,
  content: string,
  type: string,
  mimeType: string,
): AgentArtifactDescriptor {
  const bytes = Buffer.from(content);
  const descriptor = {
    id: origin.id,
    sizeBytes: bytes.length,
    contentChars: content.length,
    sha256: sha256(bytes),
    preview: createPreview(content),
  };
  withAgentTransaction((tx) =>
    insertRow(tx, AgentArtifact, { ...origin, ...descriptor, content, type, mimeType }),
  );
  return descriptor;
}

/**
 * The artifacts of a run without their texts, oldest first. The thread lists them, too, since the database
 * has to read past each text to what stands behind it.
 */
function listArtifacts(runId: string): AgentArtifactInfo[] {
  return agentDatabase()
    .select(infoColumns)
    .from(AgentArtifact)
    .where(eq(AgentArtifact.runId, runId))
    .orderBy(...oldestFirst)
    .all();
}

function readArtifact(
  runId: string,
  id: string,
  from: unknown,
  limit: unknown,
  isForPerson = false,
): AgentArtifactPage {
  const artifact = findText(runId, id);
  if (!artifact || (artifact.type === SHOWN_TEXT && !isForPerson))
    throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_OUTPUT_MISSING'));
  const { type, content } = artifact;
  const totalChars = content.length;
  const offset = Math.min(countToSkip(from), totalChars);
  const nextOffset = Math.min(offset + boundedCount(limit, MAX_PAGE_CHARS, MAX_PAGE_CHARS), totalChars);
  const done = nextOffset === totalChars;
  return { id, type, offset, nextOffset, done, totalChars, content: content.slice(offset, nextOffset) };
}

/**
 * Searches for a text in all artifacts that the run's model may read, or in one of them. Capitals make no
 * difference.
 */
function searchArtifacts(
  runId: string,
  text: string,
  id: string | undefined,
  limit: unknown,
): AgentArtifactSearch {
  const query = text.trim();
  if (!query) throw new Refusal(say('AGENT_OUTPUT_QUERY_EMPTY'));
  if (query.length > MAX_QUERY_CHARS) throw new Refusal(say('AGENT_OUTPUT_QUERY_LONG'));
  const most = boundedCount(limit, 20, MAX_HITS);
  const wanted = query.toLowerCase();
  const matches: AgentArtifactSearch['matches'] = [];
  let isCut = false;
  for (const artifactId of idsOf(runId, id)) {
    const artifact = findText(runId, artifactId);
    if (!artifact) continue;
    const { type, content } = artifact;
    isCut ||= type === 'tool_result' && content.includes('"truncated":true');
    const searched = content.toLowerCase();
    let offset = searched.indexOf(wanted);
    while (offset >= 0 && matches.length < most) {
      const end = offset + wanted.length;
      const from = Math.max(offset - CHARS_BEFORE_HIT, 0);
      const preview = redactPage(textAhead(content, from), content.slice(from, end + CHARS_AFTER_HIT));
      matches.push({ artifactId, type, offset, preview });
      offset = searched.indexOf(wanted, end);
    }
    if (matches.length === most) break;
  }
  const incomplete = isCut && { incomplete: say('AGENT_OUTPUT_CUT_BEFORE') };
  return { query, matches, truncated: matches.length === most, ...incomplete };
}

function idsOf(runId: string, id: string | undefined): string[] {
  return agentDatabase()
    .select({ id: AgentArtifact.id })
    .from(AgentArtifact)
    .where(
      and(isWithin(runId), ne(AgentArtifact.type, SHOWN_TEXT), id ? eq(AgentArtifact.id, id) : undefined),
    )
    .orderBy(...oldestFirst)
    .all()
    .map((artifact) => artifact.id);
}

/** Includes the other runs of the conversation, since a run may go on with what they have found out. */
const isWithin = (runId: string) => isOfConversation(AgentArtifact.runId, runId);

/** The text that was read last. A long one is read page by page, and no text ever changes. */
let latest = { id: '', content: '' };

function findText(runId: string, id: string): { type: string; content: string } | undefined {
  const { type, content } = AgentArtifact;
  const isWanted = and(eq(AgentArtifact.id, id), isWithin(runId));
  const found = agentDatabase().select({ type }).from(AgentArtifact).where(isWanted).get();
  if (!found) return undefined;
  if (latest.id !== id) {
    const text = agentDatabase().select({ content }).from(AgentArtifact).where(isWanted).get();
    latest = { id, content: text?.content ?? '' };
  }
  return { type: found.type, content: latest.content };
}
