import { t } from '../../locales';

/** So many files are named in a message. More of them would hide what it says. */
const NAMED = 5;

export function listNames(names: string[]): string {
  return [...names.slice(0, NAMED), ...(names.length > NAMED ? ['…'] : [])].join(t('sftpTransfer.nextName'));
}
