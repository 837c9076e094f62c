import { afterAll, beforeAll } from 'vitest';
import { type Handles, openHandles } from './handles';

/** One server for all tests of a file, with the program's handles open around it. */
export function shareServer<Server extends { stop(): Promise<void> }>(
  start: () => Promise<Server>,
  /** May ready more for the tests; what that opens is closed by an `afterAll` of the file's own. */
  take: (server: Server, handles: Handles) => unknown,
): void {
  let handles: Handles | undefined;
  let server: Server | undefined;
  beforeAll(async () => {
    handles = openHandles();
    server = await start();
    await take(server, handles);
  });
  afterAll(async () => {
    await server?.stop();
    handles?.close();
  });
}
