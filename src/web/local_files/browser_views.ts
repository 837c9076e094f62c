import type { Component } from 'vue';
import type { LocalFileEntry } from '../../types/local_file';
import type { LocalPlatform } from '../../types/local_profile';
import DeleteFilesDialog from './dialogs/DeleteFilesDialog.vue';
import FavoriteFolders from './dialogs/FavoriteFolders.vue';
import FilePreview from './dialogs/FilePreview.vue';
import FilePropertiesDialog from './dialogs/FilePropertiesDialog.vue';
import PasteDialog from './dialogs/PasteDialog.vue';
import RenameFileDialog from './dialogs/RenameFileDialog.vue';
import WorkspaceSearch from './dialogs/WorkspaceSearch.vue';
import LocalEditor from './editor/LocalEditor.vue';

/** What a browser can ask of each of its views. */
export interface BrowserViews {
  /** Finds files in a folder and everything below it. */
  search: { open(directory: string): void };
  properties: { open(path: string): void };
  /** Shows a file that is no text. */
  preview: { open(entry: LocalFileEntry): void };
  /** Edits texts beside the files. */
  editor: {
    isOpen: boolean;
    /** Whether a file may hold another text than the one that the person sees. */
    isUnsettled: boolean;
    open(path: string, line?: number, column?: number): void;
  };
  rename: { open(entry: LocalFileEntry): void };
  /** Deletes files after asking. With "ask", the person chooses between the trash and deleting for good. */
  remove: { open(entries: LocalFileEntry[], mode: 'trash' | 'ask' | 'permanent'): void };
  /** Pastes what was copied or cut into a folder, once the person has agreed. */
  paste: { open(directory: string): void };
  /** Favourite and recent folders. */
  favorites: { open(): void };
}

/** The props of every view. */
export interface BrowserViewProps {
  /** Whether the browser is on screen. */
  active: boolean;
  /** The folder that the browser shows. */
  directory: string;
  platform: LocalPlatform | undefined;
  /**
   * The server's key, or `THIS_MACHINE`. With `tabId`, it says where the view's work is open, and when it is
   * closed.
   */
  resourceKey: string;
  tabId: string;
}

/** The events that a view may emit. */
export interface BrowserViewEvents {
  /** Something in the folder has changed. The file with this path, if given, gets selected. */
  changed: [path?: string];
  /** Asks to show a folder. */
  navigate: [path: string];
  edit: [path: string, line?: number, column?: number];
  properties: [path: string];
}

/** The views that a browser opens over its list. */
export const browserViews: { readonly [Name in keyof BrowserViews]: Component } = {
  editor: LocalEditor,
  favorites: FavoriteFolders,
  preview: FilePreview,
  properties: FilePropertiesDialog,
  rename: RenameFileDialog,
  remove: DeleteFilesDialog,
  search: WorkspaceSearch,
  paste: PasteDialog,
};
