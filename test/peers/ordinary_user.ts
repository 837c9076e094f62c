import { closeSync, openSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach } from 'vitest';

export const isRoot = process.getuid?.() === 0;

/** Makes a test file of root's an ordinary user's. The processes that it starts are that user's, too. */
export function becomeOrdinaryUser(): void {
  beforeAll(() => {
    if (isRoot) process.seteuid?.('nobody');
  });
  afterAll(() => {
    if (isRoot) process.seteuid?.(0);
  });
  beforeEach(({ skip }) =>
    skip(!canRead(process.env.VITE_NATIVE_PROGRAM ?? ''), 'this checkout is for root alone'),
  );
}

function canRead(path: string): boolean {
  try {
    closeSync(openSync(path, 'r'));
    return true;
  } catch {
    return false;
  }
}

/** What only root can do, such as to somebody else's folder. */
export function asRoot(act: () => void): void {
  process.seteuid?.(0);
  try {
    act();
  } finally {
    process.seteuid?.('nobody');
  }
}
