import { and, count, eq, getTableColumns, inArray, max, or, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Panel } from '../../entity/panel';
import type { PanelFields, PanelList, SavedPanel } from '../../types/panel';
import type { Transaction } from '../database/open';
import { saveRow, updateRow } from '../database/rows';
import { readProxy } from '../proxy/saved_proxies';
import { forgetCertificate } from '../trust/certificate';
import { bindAnew, clientOf, forgetClients, savedCertificate } from './clients';
import { readConnectionKey } from './connection_key';
import { PanelRequestError } from './errors';
import { readPanelGroup } from './groups';
import { type PanelCredentials, readServer, trustAddress } from './request';

/** Of a panel, everybody but its client may see all but the certificate. */
const { certificate: _, ...visible } = getTableColumns(Panel);

/** A panel is saved once it has let this machine in. */
export async function addPanel(fields: PanelFields, givenId?: string): Promise<void> {
  const save = await bindNewPanel(fields, givenId);
  save();
}

/** Has a panel let this machine in, and gives the way to save it. One of the given id is replaced. */
export async function bindNewPanel(fields: PanelFields, givenId?: string): Promise<() => void> {
  const database = requireHandle('dataSource');
  requireFields(database, fields);
  const credentials = readCredentials(fields);
  requireNewAddress(database, credentials);
  // No transaction waits for a network: whatever else is saved meanwhile would be lost with it.
  const certificate = await bindAnew(credentials);
  return () => {
    const id = givenId || newId();
    database.transaction((tx) => {
      requireFields(tx, fields);
      requireNewAddress(tx, credentials);
      const sort = lastPlace(tx, fields.groupId || '') + 1;
      saveRow(tx, Panel, { id, ...ownFields(fields), ...credentials, certificate, sort });
    });
    clientOf({ id, ...credentials });
  };
}

/**
 * Saves a panel that has just been installed. Its key is told only once, so it is kept though the panel's port may not
 * be open yet: the first question that reaches the panel binds it. One that was saved at this address has gone.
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

/** How the panel is reached follows from its key alone: without a new one its address stays. */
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

/** In the order in which they were saved; pages count from 1. */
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

/** Whatever its case. A pattern would take "_" for any character. */
const holds = (column: SQLiteColumn, text: string) => sql`instr(lower(${column}), lower(${text})) > 0`;

/** Those of the ids that are saved. */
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
 * Has the panel let this machine in again. Only a person can say that a certificate which has changed is the
 * panel's own; then the one that it shows now is kept.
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
  // The panel compares it letter by letter, and whoever copies it from a mail gets line breaks, too.
  const plainKey = secretKey.replace(/\s/g, '');
  return { url: url || key.url, secretKey: plainKey, token: key.token, proxyId: proxyId || '' };
}

function requireNewAddress(tx: Transaction, credentials: PanelCredentials): void {
  if (findAtAddress(tx, credentials)) throw new Refusal(say('PANEL_EXISTS'));
}

/** Behind another proxy the same address may be another panel's. */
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
