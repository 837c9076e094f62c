/*
 * Reads stretches of a remote file on request, by position and length.
 */
import type { RemoteFiles } from '../../server/remote_files';
import type { ReadPiece } from '../../storage/watch_source';

/**
 * Keeps only the path between pieces, so each one calls `withFile` anew.
 */
export const remotePieces =
  (files: RemoteFiles, path: string): ReadPiece =>
  (position, length) =>
    files.withFile(path, 'read', (file) => files.read(file, position, length));
