import type { SshConnectOptions } from '../ssh/options';
import { serverPlace } from '../storage/files_beside';
import type { CommandLimits } from './command';
import type { RemoteFiles } from './remote_files';

/** A server that somebody is logged in to. */
export interface OpenServer {
  /** Which server and user this is, and the way that leads there. The list of what lies beside files needs it. */
  readonly place: string;
  /** Gives what a command prints, and fails with what it complains about. */
  run(command: string, limits?: CommandLimits): Promise<string>;
  /** For a script that may not stop in the middle, see `runToEnd` in `server/command`. Gives its exit code. */
  runToEnd(script: string): Promise<number>;
}

/** The same text for the same server, port and user; holds no secret. */
export function endpointOf(host: string, port: number, user: string): string {
  return JSON.stringify([host, port, user]);
}

export const placeOf = ({ road = '', host, port, username }: SshConnectOptions): string =>
  serverPlace('ssh', road, host, port, username);

/** Does something with a server's files, over a session of the page or a login that no page shows. */
export type OnServer = <T>(work: (files: RemoteFiles, server: OpenServer) => Promise<T>) => Promise<T>;
