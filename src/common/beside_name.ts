import { randomUUID } from 'node:crypto';

const BESIDE = /^\.kv-([a-z]+-)*[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** For what lies for a time beside somebody's files, here or on a server. */
export const newBesideName = (purpose = ''): string => `.kv-${purpose}${randomUUID()}`;

/** It is no part of the folder that it lies in. */
export const isBesideName = (name: string): boolean => BESIDE.test(name);
