/**
 * Makes a function that never runs two readings at once. A call during a reading gets the result of the next
 * one, since the present one may miss the latest changes. All calls during that time share the next reading.
 */
export function readAgain<Answer>(read: () => Promise<Answer>): () => Promise<Answer> {
  let reading: Promise<unknown> | undefined;
  let next: Promise<Answer> | undefined;

  function start(): Promise<Answer> {
    const answer = read();
    const end = () => {
      if (reading === ended) reading = undefined;
    };
    const ended = answer.then(end, end);
    reading = ended;
    return answer;
  }

  return () => {
    if (!reading) return start();
    next ??= reading.then(() => {
      next = undefined;
      return start();
    });
    return next;
  };
}
