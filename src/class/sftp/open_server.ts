import type { CommandLimits } from '../ssh/command';
import type { RemoteFiles } from './remote_files';

/** A server that somebody is logged in to. */
export interface OpenServer {
  /** Which server and user this is, in one text. */
  readonly endpoint: string;
  /** Gives what a command prints, and fails with what it complains about. */
  run(command: string, limits?: CommandLimits): Promise<string>;
}

/** The same text for the same server, port and user; holds no secret. */
export function endpointOf(host: string, port: number, user: string): string {
  return JSON.stringify([host, port, user]);
}

/** Does something with a server's files, over a session of the page or a login that no page shows. */
export type OnServer = <T>(work: (files: RemoteFiles, server: OpenServer) => Promise<T>) => Promise<T>;
