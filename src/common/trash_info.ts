import { escapedPath } from './file_address';

/** What all desktops of Linux keep beside an item in the trash, to tell where it was. */
export function trashInfo(origin: string): string {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  return `[Trash Info]\nPath=${escapedPath(origin)}\nDeletionDate=${local}\n`;
}
