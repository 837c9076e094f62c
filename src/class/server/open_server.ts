import type { CommandLimits } from './command';
import type { RemoteFiles } from './remote_files';

/** A server that somebody is logged in to. */
export interface OpenServer {
  /**
   * The machine that this is, see `class/place`. The program's notes on files that it leaves there name it.
   */
  readonly place: string;
  /** Gives what a command prints, and fails with what it complains about. */
  run(command: string, limits?: CommandLimits): Promise<string>;
  /**
   * Runs a script that may not stop in the middle, see `runToEnd` in `server/command`, and gives its exit
   * code.
   */
  runToEnd(script: string): Promise<number>;
}

/** Does something with a server's files, over a session of the page or a login that no page shows. */
export type OnServer = <T>(work: (files: RemoteFiles, server: OpenServer) => Promise<T>) => Promise<T>;
