import { watchDebounced } from '@vueuse/core';
import { computed, ref, watch } from 'vue';
import { useLocalFileState } from '../files/use_local_file_state';
import { useConfigStore } from '../stores/config';
import { isSameLocalPath } from './local_paths';
import { useLocalDirectory } from './use_local_directory';
import { useLocalPlaces } from './use_local_places';

/** Milliseconds after the last key until the folder is read with the new filter. */
const FILTER_AFTER = 250;

interface Browser {
  /** Whether the browser is on screen. Otherwise it reads nothing. */
  isActive(): boolean;
  /** The folder to begin in, instead of the one that was open last. */
  initialPath(): string | undefined;
}

/** Shows folders of this machine, each in the view that the person chose for it. */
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

  /** Goes to a path that the person has typed or pasted, in which "~" is the home folder. */
  async function goToTyped(typed: string): Promise<void> {
    // The field begins with the shown path, whose last folder may really have a blank at its end.
    const path = typed === reading.path ? typed : typed.trim();
    const home = places.places.value?.homePath ?? '~';
    await goTo(path.replace(/^~(?=$|[/\\])/, () => home));
  }

  async function refresh(): Promise<void> {
    const path = reading.path || listed.value.path;
    if (isActive() && path) await goTo(path);
  }

  /** Shows the first folder: the one that was asked for, the last one on this device, or the home folder. */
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

  // The settings dialog and other browsers change these preferences, too.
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
    goToTyped,
    goBy: (step: -1 | 1) => directory.goBy(step, filter.value),
    async goUp(): Promise<void> {
      // Pressed again while the folder above is being read, this goes one further.
      if (!(await directory.arrive())) return;
      const { parentPath } = listed.value;
      if (parentPath !== null) await goTo(parentPath);
    },
    refresh,
    begin,
    /** Shows or hides hidden files. If the person had stopped the reading, it goes on. */
    async toggleHidden(): Promise<void> {
      reading.isStopped = false;
      await memory.showHidden(!preferences.value?.showHidden);
    },
    async rememberView(): Promise<void> {
      const { path } = listed.value;
      if (path) await memory.rememberView(path, isList.value ? 'list' : 'grid');
    },
    /** Whether the shown folder is the one that was asked for, and can be worked in. */
    isReady: computed(() => {
      const { path, isStopped, error } = reading;
      const isThere = path !== '' && path === listed.value.path;
      return isActive() && isThere && !isStopped && !error && !memory.error.value;
    }),
  };
}
