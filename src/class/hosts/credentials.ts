import { isDeepStrictEqual } from 'node:util';
import { and, eq, sql } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { localTime } from '../../common/local_time';
import { say } from '../../common/say';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import { LOGIN_FIELDS } from '../../rules/changed_fields';
import { type CredentialFields, HostAuth, type SavedCredential } from '../../types/saved_host';
import { addQueue, queueUpdate } from '../cloud/queue';
import { ownerOf } from '../cloud/record_owners';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { queueHostUpdate, readHost } from './hosts';

/** Saves a credential. If one has the given id already, it is replaced. */
export function addCredential(fields: CredentialFields, givenId?: string, restore = false): void {
  requireLogin(fields);
  requireSecret(fields);
  const id = givenId || newId();
  requireHandle('dataSource').transaction((tx) => {
    saveRow(tx, TerminalCredential, { id, ...fields });
    if (!restore) addQueue('terminal_credential', 'insert', readCredential(tx, id), tx);
  });
}

/** Changes a credential for all hosts that use it, since they read it when they connect. */
export function updateCredential(id: string, fields: CredentialFields, restore = false): void {
  requireLogin(fields);
  requireHandle('dataSource').transaction((tx) => {
    const saved = readCredential(tx, id);
    requireSecret(fields);
    updateRow(tx, TerminalCredential, id, fields);
    if (!restore) queueUpdate(tx, 'terminal_credential', saved, readCredential(tx, id));
  });
}

/**
 * Deletes a credential. The hosts that use it get a copy of its login, still encrypted, and go on connecting
 * as before. Hosts of another account don't, since they would take the login to that account.
 */
export function deleteCredential(id: string, restore = false, elsewhere: CredentialDeletion = {}): void {
  if (restore) {
    takeDeletion(id, elsewhere);
    return;
  }
  requireHandle('dataSource').transaction((tx) => {
    const { name, ...credential } = readCredential(tx, id);
    const login = loginOf(credential);
    const saved = usersOf(tx, id).map((host) => readHost(tx, host));
    const strangers = saved.filter((host) => !isOfOneAccount(tx, host.id, id)).map(({ name }) => name);
    if (strangers.length > 0)
      throw new Refusal(say('LOGIN_OF_OTHER_ACCOUNT', { names: strangers.join(', ') }));
    tx.run(sql`
      UPDATE ${Terminal}
      SET au_type = credential.au_type, user = credential.user, pass = credential.pass,
        private_key = credential.private_key, passphrase = credential.passphrase, updated_time = ${localTime()}
      FROM ${TerminalCredential} AS credential
      WHERE credential.id = ${id} AND ${Terminal.credentialId} = ${id} AND ${Terminal.auType} = ${HostAuth.credential}`);
    tx.delete(TerminalCredential).where(eq(TerminalCredential.id, id)).run();
    for (const host of saved) queueHostUpdate(tx, host, LOGIN_FIELDS);
    const deletion: CredentialDeletion = { login, users: saved.map((host) => host.id) };
    addQueue('terminal_credential', 'delete', { id, name, ...deletion }, tx);
  });
}

/** What another device has deleted: the login as it was there, and the hosts that got a copy of it. */
export interface CredentialDeletion {
  login?: Login;
  users?: string[];
  /** Fields that were changed here before the deletion arrived. */
  changed?: string[];
}

/**
 * Makes a deletion from another device. The hosts that it knew have their copy of the login already. If the
 * credential was changed here meanwhile, it stays, since a host elsewhere may have come to use it and must
 * not get the old login back. It also stays if a host here has come to use it.
 */
function takeDeletion(id: string, { login, users = [], changed = [] }: CredentialDeletion): void {
  requireHandle('dataSource').transaction((tx) => {
    const newer = loginOf(readCredential(tx, id));
    for (const user of login && !isSameLogin(newer, login) ? users : []) {
      const host = findRow(tx, Terminal, user);
      if (!host || !login || !isSameLogin(loginOf(host), login) || !isOfOneAccount(tx, user, id)) continue;
      const before = readHost(tx, user);
      updateRow(tx, Terminal, user, newer);
      queueHostUpdate(tx, before, LOGIN_FIELDS);
    }
    if (changed.length > 0 || usersOf(tx, id).length > 0) return;
    tx.delete(TerminalCredential).where(eq(TerminalCredential.id, id)).run();
  });
}

const isOfOneAccount = (tx: Transaction, one: string, other: string) =>
  ownerOf(tx, one) === ownerOf(tx, other);

type Login = Omit<CredentialFields, 'name'>;

const loginOf = ({ auType, user, pass, privateKey, passphrase }: Login): Login => ({
  auType,
  user,
  pass,
  privateKey,
  passphrase,
});

const isSameLogin = (one: Login, other: Login) => isDeepStrictEqual(loginOf(one), loginOf(other));

/** The hosts that log in with the credential. */
export function usersOf(tx: Transaction, id: string): string[] {
  const isUser = and(eq(Terminal.credentialId, id), eq(Terminal.auType, HostAuth.credential));
  const users = tx.select({ id: Terminal.id }).from(Terminal).where(isUser).all();
  return users.map((host) => host.id);
}

export function getCredential(id: string): SavedCredential {
  return readCredential(requireHandle('dataSource'), id);
}

export function listCredentials(): SavedCredential[] {
  return requireHandle('dataSource').select().from(TerminalCredential).orderBy(TerminalCredential.id).all();
}

function readCredential(tx: Transaction, id: string): SavedCredential {
  const credential = findRow(tx, TerminalCredential, id);
  if (!credential) throw new Refusal(say('RECORD_GONE'));
  return credential;
}

function requireLogin({ name, user, auType }: CredentialFields): void {
  if (!name) throw new Refusal(say('NAME_MISSING'));
  if (!user) throw new Refusal(say('USER_MISSING'));
  if (auType !== HostAuth.password && auType !== HostAuth.privateKey) throw new Refusal(say('AUTH_INVALID'));
}

function requireSecret({ auType, pass, privateKey }: CredentialFields): void {
  if (auType === HostAuth.password && !pass) throw new Refusal(say('PASSWORD_MISSING'));
  if (auType === HostAuth.privateKey && !privateKey) throw new Refusal(say('KEY_MISSING'));
}
