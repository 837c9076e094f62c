import { ne } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';

/** The passphrases that are saved with this private key, at any server and in any shared login. */
export function savedPassphrases(privateKey: string): string[] {
  const rows = [Terminal, TerminalCredential].flatMap((entity) =>
    requireHandle('dataSource')
      .select({ key: entity.privateKey, passphrase: entity.passphrase })
      .from(entity)
      .where(ne(entity.passphrase, ''))
      .all(),
  );
  const wanted = privateKey.trim();
  const found = rows.flatMap(({ key, passphrase }) => (key.trim() === wanted && passphrase) || []);
  return [...new Set(found)];
}
