type CloseHandler = () => Promise<boolean>;

let handler: CloseHandler | undefined;

/** The local workspace, once it is on screen, says here how it closes. Returns the way to take that back. */
export function registerLocalWorkspaceClose(close: CloseHandler): () => void {
  handler = close;
  return () => {
    if (handler === close) handler = undefined;
  };
}

/** True when the local workspace has closed everything in it. */
export async function requestLocalWorkspaceClose(): Promise<boolean> {
  return handler ? handler() : false;
}
