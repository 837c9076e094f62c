/*
 * Asks the main process for the shell profiles and keeps the answer in refs. Each call of
 * useLocalProfiles makes its own refs, so callers share nothing. The lookups read the list that
 * load fills, so they find nothing until a load has succeeded.
 */
import { computed, readonly, ref, shallowRef } from 'vue';
import type { LocalTerminalProfileEntry, LocalTerminalProfileList } from '../../../types/local_terminal';
import { codeOf } from '../../failure';
import { readAgain } from '../../read_again';

/** A terminal can be started from this profile. */
export function isUsable({ enabled, availability }: LocalTerminalProfileEntry): boolean {
  return enabled && availability.status === 'available';
}

export function profileLabel({ name, distribution }: LocalTerminalProfileEntry): string {
  return distribution ? `${name} · ${distribution}` : name;
}

/** The shells of this machine, as the person has set them up. */
export function useLocalProfiles() {
  const list = shallowRef<LocalTerminalProfileList>();
  const loading = ref(false);
  /** The code of the last error. */
  const errorCode = ref<string>();

  // A profile that is disabled or unavailable counts as not found, even when it is the default
  // one.
  const findUsable = (id: string | null | undefined) =>
    list.value?.profiles.find((profile) => profile.id === id && isUsable(profile));

  const load = readAgain(async () => {
    loading.value = true;
    errorCode.value = undefined;
    const answer = await window.localTerminal.listProfiles();
    // A failed load leaves the earlier list in place beside the error code.
    if (answer.ok) list.value = answer.data;
    else errorCode.value = codeOf(answer);
    loading.value = false;
  });

  return {
    list,
    loading: readonly(loading),
    errorCode,
    defaultProfile: computed(() => findUsable(list.value?.defaultProfileId)),
    findUsable,
    load,
  };
}
