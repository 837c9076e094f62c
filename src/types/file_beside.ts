/** What lies for a time beside somebody's files, here or on a server, and what may still be at work on them there. */
export type FileBeside = { path: string } & (
  | {
      /** Not whole, or needed no more: it is deleted, with all that is in it. */
      kind: 'copy';
    }
  | {
      /** Of a large file: a transfer was cut off, and the next attempt of the same task goes on from there. */
      kind: 'part';
      task: string;
      /** Differs as soon as the file does that it comes from. */
      source: string;
      /** All before this byte is there. What comes after it may have holes. */
      done: number;
    }
  | {
      /** Somebody's own, under another name for now: it gets back the one that it had. */
      kind: 'original';
      name: string;
    }
  | {
      /** Whole, and being copied into the file `into`, which is half old and half new until that is done. */
      kind: 'content';
      into: string;
      size: number;
    }
  | {
      /** Of these new files in the folder `path` some were on their way when they were cut off, and are removed. */
      kind: 'new files';
      /** The folder of this machine that they come from; a text comes from none. */
      source: string | undefined;
      /** In the order in which they are begun. */
      files: { name: string; size: number }[];
    }
  | {
      /** The server's own process for a connection, by its folder in `/proc`. After that is lost, it is ended. */
      kind: 'connection';
      /** Tells it from a later process of the same number. */
      started: string;
    }
);
