import type { Page } from 'playwright-core';

/** Makes a shell without anyone's own settings the one that terminals of this machine start with. */
export const makePlainShellDefault = (page: Page) =>
  page.evaluate(async () => {
    const profile = {
      name: 'plain',
      platform: 'linux' as const,
      shell: 'posix' as const,
      executable: '/bin/bash',
      args: ['--norc', '--noprofile'],
      directory: null,
      environment: 'inherit' as const,
      allowlist: [],
      enabled: true,
    };
    await window.localTerminal.createProfile({ profile, setAsDefault: true });
  });
