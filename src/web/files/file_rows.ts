import { readableName } from '../locales';
import { assetImageUrl, fileIconByExtension } from '../widgets/asset_images';
import type { TableColumn } from '../widgets/lists/table_columns';

/** A file as the shared list draws it. Each screen makes these of its own records. */
export interface FileRow {
  key: string;
  name: string;
  /** Shown in place of the name, such as one without its extension. */
  label?: string;
  /** "link" stands for a link whose target isn't known. */
  kind: 'directory' | 'file' | 'link' | 'unknown';
  /** Where a link leads, as it says; empty where the server doesn't tell. */
  link?: string;
  /** Bytes. */
  size?: number;
  /** Milliseconds since 1970, or a text that is shown as it is. */
  modified?: number | string;
  /** "755" and the like. */
  mode?: string;
  owner?: string;
}

/** A column of `FileRow`'s fields. */
export interface FileColumn extends TableColumn {
  dataIndex: keyof FileRow;
  /** Pixels of the list below which the column is left out. */
  from?: number;
}

/** A name that is being typed: for the row with this key, or without a key for a new item. */
export interface NameEdit {
  key?: string;
  kind: 'directory' | 'file';
  name: string;
}

/** Why a name was not taken. */
export interface NameRefusal {
  /** The text above the list until another try; missing when the person knows the reason already. */
  error?: string;
  /** No other name would work either, so the person can only give up. */
  isFinal?: boolean;
}

export function filePicture({ kind, name, link }: Pick<FileRow, 'kind' | 'name' | 'link'>): string {
  if (link !== undefined) return assetImageUrl(kind === 'directory' ? 'dir-link.svg' : 'link.svg');
  const pictures = { directory: 'dir.svg', link: 'link.svg', unknown: 'unknown.svg' };
  return kind === 'file' ? fileIconByExtension(name) : assetImageUrl(pictures[kind]);
}

export const labelOf = ({ name, label = name, link }: FileRow) =>
  [label, ...(link ? [link] : [])].map(readableName).join(' -> ');
