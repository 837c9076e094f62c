import { newId } from '../../../../common/common';
import { workWithTexts } from '../long_texts';
import type { AgentMemoryInput } from './input';
import type { AgentMemoryListOptions, AgentMemoryPage, DetachedMemories, EpisodeRun } from './rows';
import type { AgentMemorySearchOptions } from './search';
import type { AgentMemoryView, FoundAgentMemory } from './view';

/** What the agent remembers beyond one run. Cheap to make, and without a state of its own. */
export class DatabaseAgentMemoryStore {
  get(id: string): Promise<AgentMemoryView> {
    return workWithTexts('getMemory', id);
  }

  /** Gives the memory that says the same already, where there is one. */
  async add(input: AgentMemoryInput): Promise<AgentMemoryView> {
    return workWithTexts('addMemory', newId(), input);
  }

  /** Changes what is given. Where a memory comes from never changes. */
  update(id: string, input: AgentMemoryInput): Promise<AgentMemoryView> {
    return workWithTexts('updateMemory', id, input);
  }

  delete(id: string): Promise<AgentMemoryView> {
    return workWithTexts('deleteMemory', id);
  }

  list(options: AgentMemoryListOptions = {}): Promise<AgentMemoryPage> {
    return workWithTexts('listMemories', options);
  }

  search(options: AgentMemorySearchOptions): Promise<FoundAgentMemory[]> {
    return workWithTexts('searchMemories', options);
  }

  async recordEpisode(run: EpisodeRun, answer: string): Promise<AgentMemoryView | undefined> {
    const { id, task, terminalId } = run;
    return workWithTexts('recordEpisode', newId(), { id, task, terminalId }, answer);
  }

  expireDue(): Promise<number> {
    return workWithTexts('expireMemories');
  }

  /** Gives how many deleted and expired ones went that had last changed by then, of `most` at once. */
  purge(changedUpTo: string, most: number): Promise<number> {
    return workWithTexts('purgeMemories', changedUpTo, most);
  }

  /** Belongs after runs were deleted. */
  detachDeletedRuns(runIds: string[]): Promise<DetachedMemories> {
    return workWithTexts('detachMemories', runIds);
  }
}
