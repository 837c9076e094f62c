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

/** What a browser asks of each of its views. */
export interface BrowserViews {
  /** Finds files in a folder and all below it. */
  search: { open(directory: string): void };
  properties: { open(path: string): void };
  /** Shows a file that is no text. */
  preview: { open(entry: LocalFileEntry): void };
  /** Stands beside the files while a text is open. */
  editor: {
    isOpen: boolean;
    /** A file may not hold what the person takes for its text. */
    isUnsettled: boolean;
    open(path: string, line?: number, column?: number): void;
  };
  rename: { open(entry: LocalFileEntry): void };
  /** Asks first. "ask" lets the person choose between the other two. */
  remove: { open(entries: LocalFileEntry[], mode: 'trash' | 'ask' | 'permanent'): void };
  /** Brings what was copied or cut into a folder, once the person has agreed. */
  paste: { open(directory: string): void };
  /** Favourite and recent folders. */
  favorites: { open(): void };
}

/** What a view is told. */
export interface BrowserViewProps {
  /** The browser is on screen. */
  active: boolean;
  /** The folder that it shows. */
  directory: string;
  platform: LocalPlatform | undefined;
  /** The server's key, or `THIS_MACHINE`, and the tab with which the view's work is closed. */
  resourceKey: string;
  tabId: string;
}

/** What a view may say. */
export interface BrowserViewEvents {
  /** Something of the folder has changed; what has a path is selected. */
  changed: [path?: string];
  /** Show a folder. */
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
