import dayjs from 'dayjs';
import { formatByteSize } from '../widgets/format_byte_size';
import type { FileRow } from './file_rows';
import type { RemoteCalls } from './remote/browsed_server';
import { remoteParent } from './remote_path';

/** What tells a file from the one that it would replace. */
export interface FileFacts {
  /** Missing for folders. */
  size?: string;
  modified: string;
}

/** Looks files up by their paths. What can't be read is missing from the answer. */
export type FactsReader = (paths: string[]) => Promise<Map<string, FileFacts>>;

function factsOf({ kind, size, modified }: Pick<FileRow, 'kind' | 'size' | 'modified'>): FileFacts {
  const time = typeof modified === 'number' ? dayjs(modified).format('YYYY-MM-DD HH:mm:ss') : modified;
  return {
    modified: time ?? '',
    ...(kind !== 'directory' && size !== undefined && { size: formatByteSize(size) }),
  };
}

export const readLocalFacts: FactsReader = async (paths) => {
  const answers = await Promise.all(paths.map((path) => window.localFile.stat(path)));
  const facts = new Map<string, FileFacts>();
  for (const [at, path] of paths.entries()) {
    const answer = answers[at];
    if (!answer?.ok) continue;
    const { kind, size, modifiedAt } = answer.data;
    const row = { kind: kind === 'directory' ? kind : 'file', size: size ?? undefined } as const;
    facts.set(path, factsOf({ ...row, modified: modifiedAt ?? undefined }));
  }
  return facts;
};

/**
 * Reads the facts from a server by listing folders, which is faster than asking for one file after the other.
 */
export function factsFrom({ list }: Pick<RemoteCalls, 'list'>): FactsReader {
  return async (paths) => {
    const wanted = new Set(paths);
    const folders = new Set(paths.map(remoteParent));
    const answers = await Promise.all([...folders].map(list));
    const rows = answers.flatMap((answer) => (answer.ok ? answer.data : []));
    return new Map(rows.filter(({ key }) => wanted.has(key)).map((row) => [row.key, factsOf(row)]));
  };
}
