import { createHash, randomUUID } from 'node:crypto';

const BESIDE = /^\.kv-([a-z]+-)*[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** A new name for a temporary file next to a person's files, here or on a server. */
export const newBesideName = (purpose = ''): string => `.kv-${purpose}${randomUUID()}`;

/**
 * The temporary name for a file with this name. It is always the same, so that what a killed process has left
 * is replaced, and such files don't pile up.
 */
export function draftNameOf(name: string): string {
  const digest = createHash('sha256').update(name).digest('hex');
  return `.kv-draft-${digest.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')}`;
}

/** Whether this is the name of such a temporary file, which doesn't belong to the folder's own content. */
export const isBesideName = (name: string): boolean => BESIDE.test(name);
