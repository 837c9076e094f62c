import { onUnmounted, type Ref, shallowRef } from 'vue';
import { useSettingsStore } from '../stores/settings';
import type { OverwriteItem } from './dialogs/OverwriteDialog.vue';
import type { FactsReader, FileFacts } from './file_facts';

/** The values of the setting for files whose names are taken. */
const ConflictStrategy = { ask: 0, replace: 1, skip: 2 } as const;

/** A file or folder that is about to be transferred. */
export interface Conflict {
  path: string;
  /** Whether the target already has something with that name. */
  conflict: boolean;
  /** Whether it is a folder that would be merged into the one that has its name. */
  merges?: boolean;
  /** The path of what has that name already. */
  taken?: string;
}

/** Read size and date of the files that arrive, and of those that stand at the target. */
export interface ConflictReaders {
  arriving: FactsReader;
  standing: FactsReader;
}

/** Size and date of both files, by the path of the one that arrives. */
export type ConflictFacts = ReadonlyMap<string, { arriving?: FileFacts; standing?: FileFacts }>;

/** A file to transfer, and whether it may replace what is there. */
export interface Chosen {
  path: string;
  replace: boolean;
}

/** A question about files that would be replaced. */
export interface Question {
  title: string;
  items: OverwriteItem[];
  /**
   * Filled in after the question appears, as soon as the facts are known; undefined where nobody looks them
   * up.
   */
  facts?: Readonly<Ref<ConflictFacts>> | undefined;
  answer(paths: string[] | undefined): void;
}

/** Settles which files a transfer may replace; a `ConflictQuestion` asks the person. */
export function useConflictQuestion(kind: 'sftp' | 'ftp') {
  const settings = useSettingsStore();
  const question = shallowRef<Question>();
  onUnmounted(() => question.value?.answer(undefined));

  function ask(title: string, items: Conflict[], readers?: ConflictReaders): Promise<string[] | undefined> {
    return new Promise((answer) => {
      question.value = {
        title,
        items: items.map(({ path, conflict, merges }) => ({ path, conflict, merges, type: 0 })),
        facts: readers && readFacts(items, readers),
        answer(paths) {
          question.value = undefined;
          answer(paths);
        },
      };
    });
  }

  /** The files that are still to be transferred, perhaps none; undefined when the person has given up. */
  async function settle(
    title: string,
    items: Conflict[],
    readers?: ConflictReaders,
  ): Promise<Chosen[] | undefined> {
    const all = items.map(({ path }) => ({ path, replace: false }));
    if (!items.some(({ conflict }) => conflict)) return all;
    const stored = kind === 'ftp' ? settings.stored?.ftp : settings.stored?.terminal.sftp;
    const conflictStrategy = stored?.conflictStrategy;
    if (conflictStrategy === ConflictStrategy.replace)
      return all.map(({ path }) => ({ path, replace: true }));
    const taken = new Set(items.filter(({ conflict }) => conflict).map(({ path }) => path));
    if (conflictStrategy === ConflictStrategy.skip) return all.filter(({ path }) => !taken.has(path));
    const paths = await ask(title, items, readers);
    return paths?.map((path) => ({ path, replace: taken.has(path) }));
  }

  return { question, settle };
}

function readFacts(items: Conflict[], { arriving, standing }: ConflictReaders): Ref<ConflictFacts> {
  const facts = shallowRef<ConflictFacts>(new Map());
  const conflicts = items.filter(({ conflict }) => conflict);
  const taken = conflicts.flatMap((item) => item.taken ?? []);
  void Promise.all([arriving(conflicts.map(({ path }) => path)), standing(taken)]).then(([theirs, ours]) => {
    facts.value = new Map(
      conflicts.map(({ path, taken = '' }) => [
        path,
        { arriving: theirs.get(path), standing: ours.get(taken) },
      ]),
    );
  });
  return facts;
}
