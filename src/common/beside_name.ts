import { createHash, randomUUID } from 'node:crypto';

const BESIDE = /^\.kv-([a-z]+-)*[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** For what lies for a time beside somebody's files, here or on a server. */
export const newBesideName = (purpose = ''): string => `.kv-${purpose}${randomUUID()}`;

/** The same each time for a file of this name: what a killed process has left is replaced, never heaped up. */
export function draftNameOf(name: string): string {
  const digest = createHash('sha256').update(name).digest('hex');
  return `.kv-draft-${digest.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5')}`;
}

/** It is no part of the folder that it lies in. */
export const isBesideName = (name: string): boolean => BESIDE.test(name);
