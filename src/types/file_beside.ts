/**
 * A temporary file next to a person's files, here or on a server, or a process that may still be writing
 * there. It is noted so that it can be removed or completed after an interruption.
 */
export type FileBeside = { path: string } & (
  | {
      /** An incomplete copy, or one that is no longer needed. It is deleted with everything in it. */
      kind: 'copy';
    }
  | {
      /**
       * The first part of a large file whose transfer was interrupted. The next attempt of the same task
       * continues it.
       */
      kind: 'part';
      task: string;
      /** Identifies the state of the source file. It differs as soon as that file has changed. */
      source: string;
      /** All bytes before this one have arrived. After it there may be holes. */
      done: number;
    }
  | {
      /** The person's own file, which has another name for the moment. It gets its old name back. */
      kind: 'original';
      name: string;
    }
  | {
      /**
       * Complete new content that is being copied into the file `into`. Until that is done, the file is half
       * old and half new.
       */
      kind: 'content';
      into: string;
      size: number;
    }
  | {
      /**
       * New files in the folder `path`. Those that were still being written at an interruption are removed.
       */
      kind: 'new files';
      /**
       * The folder on this machine from which they are sent; undefined for a text, which comes from no
       * folder.
       */
      source: string | undefined;
      /** The files in the order in which they are sent. */
      files: { name: string; size: number }[];
    }
  | {
      /**
       * The server's own process for a connection; `path` is its folder in `/proc`. If the connection is
       * lost, the process is ended.
       */
      kind: 'connection';
      /** When the process was started, which tells it from a later one with the same number. */
      started: string;
    }
);
