import { watchDebounced } from '@vueuse/core';
import { computed, ref, watch } from 'vue';
import { useLocalFileState } from '../files/use_local_file_state';
import { useConfigStore } from '../stores/config';
import { isSameLocalPath } from './local_paths';
import { useLocalDirectory } from './use_local_directory';
import { useLocalPlaces } from './use_local_places';

/** Milliseconds after the last key before a filter is asked for. */
const FILTER_AFTER = 250;

interface Browser {
  /** On screen; hidden, it reads nothing. */
  isActive(): boolean;
  /** Where it begins, in place of the folder that was open last. */
  initialPath(): string | undefined;
}

/** One folder after the other of this machine, each in the view that the person chose for it. */
export function useLocalBrowser({ isActive, initialPath }: Browser) {
  const directory = useLocalDirectory();
  const { listed, state: reading } = directory;
  const memory = useLocalFileState();
  const places = useLocalPlaces();
  const preferences = computed(() => memory.state.value?.preferences);
  const platform = computed(() => places.places.value?.platform);

  const filter = ref('');
  const isList = ref(true);

  const goTo = (path: string) => directory.list(path, filter.value);

  async function refresh(): Promise<void> {
    const path = reading.path || listed.value.path;
    if (isActive() && path) await goTo(path);
  }

  /** The first folder: the one that was asked for, the last one of this device, or the home folder. */
  async function begin(): Promise<void> {
    const found = places.load();
    await memory.load();
    const known = initialPath() ?? memory.state.value?.currentPath;
    if (!known) await found;
    const path = known ?? places.places.value?.homePath;
    if (isActive() && !reading.path && path) await goTo(path);
  }

  watch(
    isActive,
    (active) => {
      if (!active) directory.end();
      else if (!reading.path) void begin();
      else {
        void memory.load();
        void refresh();
      }
    },
    { immediate: true },
  );
  watchDebounced(filter, refresh, { debounce: FILTER_AFTER });

  // Settings and other browsers change these too.
  const config = useConfigStore();
  watch(
    () => config.settingModelOpen,
    (isOpen) => {
      if (!isOpen && isActive()) void memory.load();
    },
  );
  watch(
    () => preferences.value?.showHidden,
    (_, before) => {
      if (before !== undefined && !reading.isStopped) void refresh();
    },
  );

  function showRememberedView(): void {
    const { directoryViews = [] } = memory.state.value ?? {};
    const known =
      preferences.value?.rememberDirectoryView &&
      directoryViews.find(({ path }) => isSameLocalPath(path, listed.value.path, platform.value));
    isList.value = (known ? known.view : preferences.value?.defaultView) !== 'grid';
  }
  watch([() => listed.value.path, () => preferences.value?.defaultView], showRememberedView);

  return {
    directory,
    memory,
    places,
    preferences,
    platform,
    filter,
    isList,
    goTo,
    goBy: (step: -1 | 1) => directory.goBy(step, filter.value),
    async goUp(): Promise<void> {
      const { parentPath } = listed.value;
      if (parentPath !== null) await goTo(parentPath);
    },
    refresh,
    begin,
    /** Reads on in a folder where the person had stopped that. */
    async toggleHidden(): Promise<void> {
      reading.isStopped = false;
      await memory.showHidden(!preferences.value?.showHidden);
    },
    async rememberView(): Promise<void> {
      const { path } = listed.value;
      if (path) await memory.rememberView(path, isList.value ? 'list' : 'grid');
    },
    /** The folder on screen is the one that was asked for, and nothing stands against working in it. */
    isReady: computed(() => {
      const { path, isStopped, error } = reading;
      const isThere = path !== '' && path === listed.value.path;
      return isActive() && isThere && !isStopped && !error && !memory.error.value;
    }),
  };
}
