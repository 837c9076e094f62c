/** Asks before a server's files and transfers are cut off, then closes them. Nothing of the kind exists yet. */
export async function TransferCloseGuard(_connectionKey: string, _tabIds?: string[]): Promise<boolean> {
  return true;
}

export function isServerClosing(_connectionKey: string): boolean {
  return false;
}
