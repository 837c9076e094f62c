/**
 * How long everything together may take at a quit to save and close. A server that hangs must not keep the
 * program running.
 */
const LIMIT_MS = 2500;

interface Release {
  name: string;
  letGo: () => unknown;
}

const releases = new Set<Release>();
let underWay = false;

/**
 * True from the beginning of a quit until a window refuses it. The page's document ends before `onQuit` is
 * called. Code that runs at that moment learns only by this whether the page comes back.
 */
export const isQuitting = (): boolean => underWay;

export function noteQuit(isUnderWay: boolean): void {
  underWay = isUnderWay;
}

/**
 * Calls `letGo` when the program ends. By then every window has agreed to close, and nothing can stop the
 * quit. The name is for the log. Returns the function that cancels this.
 */
export function onQuit(name: string, letGo: () => unknown): () => void {
  const release = { name, letGo };
  releases.add(release);
  return () => void releases.delete(release);
}

/** Calls all of them at the same time, so that one that hangs or fails takes no time from the others. */
export async function releaseForQuit(): Promise<void> {
  const holding = new Set(releases);
  const all = [...releases].map(async (release) => {
    await release.letGo();
    holding.delete(release);
  });
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise((resolve) => {
    timer = setTimeout(resolve, LIMIT_MS);
  });
  await Promise.race([Promise.allSettled(all), timeout]);
  clearTimeout(timer);
  if (holding.size === 0) return;
  const names = [...holding].map(({ name }) => name).join(', ');
  console.error('退出时本机资源未在时限内确认全部释放。', names);
}
