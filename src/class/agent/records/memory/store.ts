import { newId } from '../../../../common/common';
import { workWithTexts } from '../long_texts';
import type { AgentMemoryInput } from './input';
import type { AgentMemoryListOptions, AgentMemoryPage, DetachedMemories, EpisodeRun } from './rows';
import type { AgentMemorySearchOptions } from './search';
import type { AgentMemoryView, FoundAgentMemory } from './view';

/** What the agent remembers beyond one run. The store has no state of its own, so it can be made anywhere. */
export class DatabaseAgentMemoryStore {
  get(id: string): Promise<AgentMemoryView> {
    return workWithTexts('getMemory', id);
  }

  /** Adds a memory. If one says the same already, that one is given. */
  async add(input: AgentMemoryInput): Promise<AgentMemoryView> {
    return workWithTexts('addMemory', newId(), input);
  }

  /** Changes the fields that are given. The source of a memory never changes. */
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

  /**
   * Removes deleted and expired memories that have last changed by the given time, `most` at once, and gives
   * their number.
   */
  purge(changedUpTo: string, most: number): Promise<number> {
    return workWithTexts('purgeMemories', changedUpTo, most);
  }

  /** Has to be called after runs were deleted. */
  detachDeletedRuns(runIds: string[]): Promise<DetachedMemories> {
    return workWithTexts('detachMemories', runIds);
  }
}
