/**
 * Reads one at a time. Whoever asks while something is being read gets what is read right after it, since the
 * answer on its way may miss what has changed meanwhile; all who ask by then share that one.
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
