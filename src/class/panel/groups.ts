/*
 * Keeps the groups of panels in the database. Changes run in a transaction together with the
 * checks they depend on, so a refusal thrown inside leaves the data as it was. Reads and changes
 * by id share one lookup, which refuses an id without a group.
 */
import { eq, max } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Panel, PanelGroup } from '../../entity/panel';
import type { PanelGroup as Group } from '../../types/panel';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { forgetClients } from './clients';

export function addPanelGroup(name: string, givenId?: string): void {
  if (!name) throw new Refusal(say('GROUP_NAME_MISSING'));
  requireHandle('dataSource').transaction((tx) => {
    const same = tx.select({ id: PanelGroup.id }).from(PanelGroup).where(eq(PanelGroup.name, name)).get();
    if (same) throw new Refusal(say('PANEL_GROUP_EXISTS'));
    // An empty table gives null and so 0, which makes the first group 1. After 1 and 4 comes 5,
    // since gaps aren't filled.
    const last =
      tx
        .select({ sort: max(PanelGroup.sort) })
        .from(PanelGroup)
        .get()?.sort ?? 0;
    // An empty given id counts as none.
    saveRow(tx, PanelGroup, { id: givenId || newId(), name, sort: last + 1 });
  });
}

export function renamePanelGroup(id: string, name: string): void {
  requireId(id);
  if (!name) throw new Refusal(say('GROUP_NAME_MISSING'));
  requireHandle('dataSource').transaction((tx) => {
    // Called for its refusal alone; the row isn't used.
    readPanelGroup(tx, id);
    updateRow(tx, PanelGroup, id, { name });
  });
}

/** Deletes a group together with its panels. */
export function deletePanelGroup(id: string): void {
  requireId(id);
  const panels = requireHandle('dataSource').transaction((tx) => {
    readPanelGroup(tx, id);
    tx.delete(PanelGroup).where(eq(PanelGroup.id, id)).run();
    // The ids must come from the deletion itself, since afterwards the rows can't be found by
    // their group.
    return tx.delete(Panel).where(eq(Panel.groupId, id)).returning({ id: Panel.id }).all();
  });
  // Runs after the transaction, so that a deletion that fails leaves the clients in place.
  forgetClients(panels.map((panel) => panel.id));
}

export function getPanelGroup(id: string): Group {
  requireId(id);
  return readPanelGroup(requireHandle('dataSource'), id);
}

export function listPanelGroups(): Group[] {
  return requireHandle('dataSource').select().from(PanelGroup).all();
}

export function readPanelGroup(tx: Transaction, id: string): Group {
  const group = findRow(tx, PanelGroup, id);
  if (!group) throw new Refusal(say('GROUP_GONE'));
  return group;
}

function requireId(id: string): void {
  if (!id) throw new Refusal(say('ID_MISSING'));
}
