/** Without any answer for so many seconds, a server or the line to it is gone; a slow one only takes its time. */
const SILENCE_LIMIT = 30;

/** Waits for some work, but not for a server that has stopped answering. `answers` counts what it has said so far. */
export async function unlessSilent<T>(
  work: Promise<T>,
  answers: () => number,
  late: () => Error,
  limit = SILENCE_LIMIT,
): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const silence = new Promise<never>((_, reject) => {
    let silentFor = 0;
    let last = answers();
    // Counted, not measured: a machine that slept meanwhile has yet to read the answers that came.
    const check = () => {
      silentFor = last === answers() ? silentFor + 1 : 0;
      last = answers();
      if (silentFor > limit) reject(late());
    };
    timer = setInterval(check, 1000).unref();
  });
  try {
    return await Promise.race([work, silence]);
  } finally {
    clearInterval(timer);
  }
}
