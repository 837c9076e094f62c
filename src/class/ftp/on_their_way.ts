/**
 * Keeps the work of tidying up after an earlier connection away from the files that another one is sending
 * meanwhile.
 */
import { Refusal } from '../../common/errors';

/** Paths of the files that are being sent, over whichever connection. */
const onTheirWay = new Set<{ path: string }>();
/** Paths at which something is being tidied up that an earlier connection has left. */
const tidying = new Map<string, Promise<unknown>>();

export async function whileSending(path: string, send: () => Promise<void>): Promise<void> {
  const arriving = { path };
  onTheirWay.add(arriving);
  try {
    // The file is sent in any case, whether tidying up has worked or not.
    await tidying.get(path)?.catch(() => {});
    await send();
  } finally {
    onTheirWay.delete(arriving);
  }
}

/** Runs `tidy`, while uploads to the path wait. Fails where a file is on its way there already. */
export async function whileNobodySends<T>(path: string, tidy: () => Promise<T>): Promise<T> {
  if ([...onTheirWay].some((arriving) => arriving.path === path)) throw new Refusal(`${path} is being sent`);
  const end = tidy();
  tidying.set(path, end);
  try {
    return await end;
  } finally {
    tidying.delete(path);
  }
}
