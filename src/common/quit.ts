/** What everybody together gets at a quit to save and close; a hanging server must not keep the program alive. */
const LIMIT_MS = 2500;

const releases = new Set<() => unknown>();

/**
 * Calls `release` when the program ends: every window has agreed to close, and nobody can call it back any
 * more. Gives back the way to stop that.
 */
export function onQuit(release: () => unknown): () => void {
  releases.add(release);
  return () => void releases.delete(release);
}

/** All at once, and whoever fails takes no time from the others. */
export async function releaseForQuit(): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, LIMIT_MS, false);
  });
  const all = Promise.allSettled([...releases].map(async (release) => release()));
  const allReleased = all.then((results) => results.every(({ status }) => status === 'fulfilled'));
  if (!(await Promise.race([allReleased, timeout]))) {
    console.error('退出时本机资源未在时限内确认全部释放。');
  }
  clearTimeout(timer);
}
