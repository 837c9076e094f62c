import { escapedPath } from './file_address';

/** The text file that all Linux desktops keep beside an item in the trash. It says where the item was. */
export function trashInfo(origin: string): string {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  return `[Trash Info]\nPath=${escapedPath(origin)}\nDeletionDate=${local}\n`;
}
