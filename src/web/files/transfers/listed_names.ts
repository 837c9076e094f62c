import { t } from '../../locales';

/** How many files a message names. More names would hide what it says. */
const NAMED = 5;

export function listNames(names: string[]): string {
  return [...names.slice(0, NAMED), ...(names.length > NAMED ? ['…'] : [])].join(t('sftpTransfer.nextName'));
}
