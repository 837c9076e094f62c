/** What lies for a time beside somebody's files, here or on a server. */
export type FileBeside = { path: string } & (
  | {
      /** Not whole, or needed no more: it is deleted, with all that is in it. */
      kind: 'copy';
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
);
