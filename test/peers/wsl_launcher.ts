/**
 * Stands in for the launcher of Linux within Windows: it lists what a test says, and runs the programs for a
 * distribution on this machine.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRoot } from './ordinary_user';

/** An account that can do nothing special, and yet has a home. */
const ORDINARY_ID = 1;
const asOrdinaryUser = `/usr/bin/setpriv --reuid ${ORDINARY_ID} --regid ${ORDINARY_ID} --clear-groups --inh-caps=-all --bounding-set=-all`;

/** Some containers have no id of their own, by which a distribution is known. */
export const canBeGuest = process.platform === 'linux' && existsSync('/etc/machine-id');

export const GUEST_USERS = isRoot ? (['root', 'an ordinary user'] as const) : (['an ordinary user'] as const);
export type GuestUser = (typeof GUEST_USERS)[number];

export class WslLauncher {
  /** For both sides to write in. */
  readonly folder = mkdtempSync(join(tmpdir(), 'wsl-'));
  readonly executable = join(this.folder, 'wsl.exe');
  private readonly table = join(this.folder, 'table');
  private readonly log = join(this.folder, 'log');

  constructor(user: GuestUser = 'an ordinary user') {
    chmodSync(this.folder, 0o777);
    const become = isRoot && user !== 'root' ? asOrdinaryUser : '';
    this.list('');
    this.answer(
      `if [ "$1" = --list ]; then exec /bin/cat ${this.table}; fi
      echo "$2" >> ${this.log}
      shift 3
      # A distribution's programs have no group with those of its host.
      exec /usr/bin/setsid ${become} "$@"`,
    );
  }

  /** What it says about the distributions that run. */
  list(table: string | Uint8Array): void {
    writeFileSync(this.table, table);
  }

  /** The distributions in which something was run. */
  get entered(): string[] {
    return existsSync(this.log) ? readFileSync(this.log, 'utf8').trim().split('\n') : [];
  }

  /** Does something else than what it is there for. It has no variables, so all programs are named by their path. */
  answer(script: string): void {
    writeFileSync(this.executable, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }

  remove(): void {
    rmSync(this.folder, { recursive: true });
  }
}
