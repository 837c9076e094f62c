/** What everybody together gets at a quit to save and close; a hanging server must not keep the program alive. */
const LIMIT_MS = 2500;

interface Release {
  name: string;
  letGo: () => unknown;
}

const releases = new Set<Release>();
let underWay = false;

/**
 * True from the first word of a quit, until a window refuses it. The page's document ends ahead of every release: only
 * this tells whoever waits for that whether the page comes back.
 */
export const isQuitting = (): boolean => underWay;

export function noteQuit(isUnderWay: boolean): void {
  underWay = isUnderWay;
}

/**
 * Calls `letGo` when the program ends: every window has agreed to close, and nobody can call it back any
 * more. The name is for the log. Gives back the way to stop that.
 */
export function onQuit(name: string, letGo: () => unknown): () => void {
  const release = { name, letGo };
  releases.add(release);
  return () => void releases.delete(release);
}

/** All at once, and whoever fails takes no time from the others. */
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
