/*
 * Opens one SFTP session in the page and leaves a function there that moves a file or folder over
 * it and times the move. What the caller gets back merely hands its three arguments to that
 * function and returns the number. The end of a move is read from the transfer events, which are
 * matched to the waiting move by the path of the source. Moves that run at the same time therefore
 * need different paths.
 */
import type { HostAccess } from '../src/types/saved_host';
import type { MeasuredProgram } from './measured_program';

/** Takes a file or folder into another one, replaces what stands there, and gives how long that took. */
export type Move = (direction: 'upload' | 'download', into: string, path: string) => Promise<number>;

/** From the question about conflicts to the end, as the page has it. The session stays open for all moves. */
export async function openMoves(program: MeasuredProgram, host: HostAccess): Promise<Move> {
  await program.run(async (access) => {
    const given = async <T>(result: Promise<{ ok: true; data: T } | { ok: false; error: string }>) => {
      const answer = await result;
      if (!answer.ok) throw new Error(answer.error);
      return answer.data;
    };
    // The listener comes before the connection, so the open state cannot pass unheard.
    const isOpen = new Promise<void>((open) => {
      window.sftp_callbacks.on((event) => event.type === 'status' && event.status === 1 && open());
    });
    const session = await given(window.sftp.connection(access));
    await isOpen;
    const ends = new Map<string, (state: string) => void>();
    window.sftp_transfer_callbacks.on((event) => {
      // Events of a task that has not ended, or whose path no move waits for, change nothing.
      if (event.type === 'upsert' && event.task.endedAt) ends.get(event.task.sourcePath)?.(event.task.state);
    });
    const move: Move = async (direction, into, path) => {
      const start = performance.now();
      // Set before the transfer is asked for, since a small file may have ended before the answer
      // to the request is back.
      const ended = new Promise<string>((end) => ends.set(path, end));
      if (direction === 'upload') {
        // The check gives the token that the transfer has to hand in, so it comes first, and its
        // time counts.
        const { token } = await given(window.sftp.checkUploadConflictForPaths(session, into, [path]));
        await given(window.sftp.upload(session, into, [path], 2, { token, allowOverwrite: true }));
      } else {
        const { token } = await given(window.sftp.checkDownloadConflictForPaths(session, into, [path]));
        await given(window.sftp.download(session, into, [path], { token, allowOverwrite: true }));
      }
      const state = await ended;
      if (state !== 'completed') throw new Error(`The transfer has ${state}.`);
      return performance.now() - start;
    };
    // A function cannot be handed out of the page, so it stays on the window, where later calls
    // find it.
    Object.assign(window, { move });
  }, host);
  return (...request) =>
    program.run((asked) => (window as unknown as { move: Move }).move(...asked), request);
}
