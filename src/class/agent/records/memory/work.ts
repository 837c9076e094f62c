import {
  addMemory,
  deleteMemory,
  detachMemories,
  expireMemories,
  getMemory,
  listMemories,
  purgeMemories,
  recordEpisode,
  updateMemory,
} from './rows';
import { searchMemories } from './search';

/** What the thread for long texts does with memories. It does all work on them, since they are many texts. */
export const memoryWork = {
  getMemory,
  addMemory,
  updateMemory,
  deleteMemory,
  listMemories,
  searchMemories,
  recordEpisode,
  expireMemories,
  purgeMemories,
  detachMemories,
};
