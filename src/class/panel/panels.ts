import { and, count, eq, getTableColumns, inArray, max, or, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Panel } from '../../entity/panel';
import type { PanelFields, PanelList, SavedPanel } from '../../types/panel';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { readProxy } from '../proxy/saved_proxies';
import { forgetCertificate } from '../trust/certificate';
import { bindAnew, clientOf, forgetClients, savedCertificate } from './clients';
import { readConnectionKey } from './connection_key';
import { PanelRequestError } from './errors';
import { readPanelGroup } from './groups';
import { type PanelCredentials, readServer, trustAddress } from './request';

/** The columns that everybody may see; only the panel's client needs the certificate. */
const { certificate: _, ...visible } = getTableColumns(Panel);

/** Saves a panel after it has let this machine in. */
export async function addPanel(fields: PanelFields, givenId?: string): Promise<void> {
  const save = await bindNewPanel(fields, givenId);
  save();
}

/**
 * Asks a panel to let this machine in, and gives the function that saves it. If another panel has the
 * given id already, the new one gets an id of its own.
 */
export async function bindNewPanel(fields: PanelFields, givenId?: string): Promise<() => void> {
  const database = requireHandle('dataSource');
  requireFields(database, fields);
  const credentials = readCredentials(fields);
  requireNewAddress(database, credentials);
  // The panel is asked before the transaction begins: if a transaction waited for the network, other changes
  // could be lost with it.
  const certificate = await bindAnew(credentials);
  return () => {
    const id = database.transaction((tx) => {
      requireFields(tx, fields);
      requireNewAddress(tx, credentials);
      const id = givenId && !findRow(tx, Panel, givenId) ? givenId : newId();
      const sort = lastPlace(tx, fields.groupId || '') + 1;
      saveRow(tx, Panel, { id, ...ownFields(fields), ...credentials, certificate, sort });
      return id;
    });
    clientOf({ id, ...credentials });
  };
}

/**
 * Saves a panel that has just been installed. Its key is shown only once, so it is kept even if the panel's
 * port isn't open yet; the first question that reaches the panel binds it. It replaces a panel that was saved
 * with the same address, since that no longer exists.
 */
export function addInstalledPanel(fields: PanelFields): void {
  const database = requireHandle('dataSource');
  const credentials = readCredentials(fields);
  const id = database.transaction((tx) => {
    requireFields(tx, fields);
    const { id = newId() } = findAtAddress(tx, credentials) ?? {};
    const sort = lastPlace(tx, fields.groupId || '') + 1;
    saveRow(tx, Panel, { id, ...ownFields(fields), ...credentials, certificate: '', sort });
    return id;
  });
  clientOf({ id, ...credentials }).awaitBinding();
}

/** Changes a panel. Its address follows from its key, so without a new key the address stays. */
export async function updatePanel(id: string, fields: PanelFields): Promise<void> {
  const database = requireHandle('dataSource');
  requireId(id);
  requireFields(database, fields);
  const isNewKey = fields.secretKey !== readPanel(database, id).secretKey;
  const credentials = isNewKey ? readCredentials(fields) : null;
  const access = credentials && { ...credentials, certificate: await bindAnew(credentials) };
  const saved = database.transaction((tx) => {
    requireFields(tx, fields);
    readPanel(tx, id);
    updateRow(tx, Panel, id, { ...ownFields(fields), ...access });
    return readPanel(tx, id);
  });
  clientOf(saved);
}

export function getPanel(id: string): SavedPanel {
  requireId(id);
  return readPanel(requireHandle('dataSource'), id);
}

/** Lists panels in the order in which they were saved. Pages are counted from 1. */
export function listPanels(groupId = '', page = 1, pageSize = 10, search = ''): PanelList {
  const database = requireHandle('dataSource');
  const wanted = and(
    groupId ? eq(Panel.groupId, groupId) : undefined,
    search ? or(holds(Panel.title, search), holds(Panel.url, search)) : undefined,
  );
  const panels = database.select(visible).from(Panel).where(wanted);
  return {
    panels: panels
      .limit(pageSize)
      .offset((page - 1) * pageSize)
      .all(),
    total: database.select({ total: count() }).from(Panel).where(wanted).get()?.total ?? 0,
  };
}

/** Ignores upper and lower case. `LIKE` isn't used, since it takes "_" for any character. */
const holds = (column: SQLiteColumn, text: string) => sql`instr(lower(${column}), lower(${text})) > 0`;

/** Gives the panels with these ids that are still saved. */
export function findPanels(ids: string[]): SavedPanel[] {
  return requireHandle('dataSource').select(visible).from(Panel).where(inArray(Panel.id, ids)).all();
}

export function listAllPanels(): SavedPanel[] {
  return requireHandle('dataSource').select(visible).from(Panel).all();
}

export function deletePanel(id: string): void {
  requireId(id);
  deletePanels([id]);
}

export function deletePanels(ids: string[]): void {
  if (!Array.isArray(ids) || ids.length === 0) throw new Refusal(say('CHOOSE_A_PANEL'));
  requireHandle('dataSource').delete(Panel).where(inArray(Panel.id, ids)).run();
  forgetClients(ids);
}

/**
 * Asks the panel to let this machine in again. If its certificate has changed, only a person can say that the
 * new one is right; it is then kept.
 */
export async function rebindPanel(id: string, acceptsNewCertificate: boolean): Promise<void> {
  const panel = getPanel(id);
  try {
    if (acceptsNewCertificate) {
      forgetCertificate(trustAddress(new URL(panel.url), readServer(panel.proxyId)));
      savedCertificate(id).remember(await bindAnew(panel));
    } else await clientOf(panel).rebind();
  } catch (error) {
    throw error instanceof PanelRequestError ? error : new PanelRequestError(say('PANEL_REBIND_FAILED'));
  }
}

function readPanel(tx: Transaction, id: string): SavedPanel {
  const panel = tx.select(visible).from(Panel).where(eq(Panel.id, id)).get();
  if (!panel) throw new Refusal(say('PANEL_GONE'));
  return panel;
}

function requireId(id: unknown): void {
  if (typeof id !== 'string' || id.trim() === '') throw new Refusal(say('PANEL_ID_MISSING'));
}

function requireFields(tx: Transaction, { title, secretKey, groupId, proxyId }: PanelFields): void {
  if (!title) throw new Refusal(say('PANEL_NAME_MISSING'));
  if (!secretKey) throw new Refusal(say('PANEL_KEY_MISSING'));
  if (groupId) readPanelGroup(tx, groupId);
  if (proxyId) readProxy(tx, proxyId);
}

function readCredentials({ secretKey, url, proxyId }: PanelFields): PanelCredentials {
  const key = readConnectionKey(secretKey);
  if (!key.url) throw new Refusal(say('PANEL_KEY_NO_ADDRESS'));
  if (!key.token) throw new Refusal(say('PANEL_KEY_NO_TOKEN'));
  // The panel compares the key letter by letter, and a key that is copied from a mail may have line breaks in
  // it.
  const plainKey = secretKey.replace(/\s/g, '');
  return { url: url || key.url, secretKey: plainKey, token: key.token, proxyId: proxyId || '' };
}

function requireNewAddress(tx: Transaction, credentials: PanelCredentials): void {
  if (findAtAddress(tx, credentials)) throw new Refusal(say('PANEL_EXISTS'));
}

/** The proxy is compared too, since behind another one the same address may lead to another panel. */
function findAtAddress(tx: Transaction, { url, proxyId }: PanelCredentials): { id: string } | undefined {
  const isSame = and(eq(Panel.url, url), eq(Panel.proxyId, proxyId));
  return tx.select({ id: Panel.id }).from(Panel).where(isSame).get();
}

function lastPlace(tx: Transaction, groupId: string): number {
  const last = tx
    .select({ sort: max(Panel.sort) })
    .from(Panel)
    .where(eq(Panel.groupId, groupId))
    .get();
  return last?.sort ?? 0;
}

const ownFields = ({ title, groupId, proxyId }: PanelFields) => ({
  title,
  groupId: groupId || '',
  proxyId: proxyId || '',
});
