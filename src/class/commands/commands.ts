/*
 * Keeps saved commands, their places in the tree and the cloud queue in step. Each change runs in
 * one transaction over all three, so a refusal or a full disk undoes the whole of it. With
 * `restore` set nothing is queued, because synced changes come in that way and would otherwise be
 * sent back.
 */
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Command } from '../../entity/command';
import type { SavedCommand } from '../../types/saved_command';
import { addQueue, queueUpdate } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { commandTree } from './command_tree';

export interface CommandFields {
  name: string;
  value: string;
  /** The group of the command; without one it is at the top level. */
  groupId?: string | null | undefined;
}

/**
 * Saves a command. If one has the given id already, it is replaced, and stays where it is or goes to the end
 * of its new group.
 */
export function addCommand(fields: CommandFields, givenId?: string, restore = false): void {
  requireText(fields);
  requireHandle('dataSource').transaction((tx) => {
    const id = givenId || newId();
    const groupId = commandTree.groupFor(tx, fields.groupId, restore);
    saveRow(tx, Command, { id, name: fields.name, value: fields.value, groupId });
    commandTree.settle(tx, id, groupId);
    // Read back within the transaction, so the queue gets the row as it was saved, with a newly
    // made id.
    if (!restore) addQueue('command', 'insert', readCommand(tx, id), tx);
  });
}

export function updateCommand(id: string, fields: CommandFields, restore = false): void {
  requireText(fields);
  requireHandle('dataSource').transaction((tx) => {
    const groupId = commandTree.groupFor(tx, fields.groupId, restore);
    // Fetched before the row is overwritten, because `queueUpdate` is given the old row along with
    // the new values.
    const saved = findRow(tx, Command, id);
    if (!saved) throw new Refusal(say('COMMAND_GONE'));
    commandTree.resettle(tx, 'command', id, groupId);
    const change = { name: fields.name, value: fields.value, groupId };
    updateRow(tx, Command, id, change);
    if (!restore) queueUpdate(tx, 'command', saved, { id, ...change });
  });
}

export function deleteCommand(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    // Called only for its refusal: an unknown id ends here, before the tree is touched.
    readCommand(tx, id);
    commandTree.delete(tx, id);
    if (!restore) addQueue('command', 'delete', { id }, tx);
  });
}

export const getCommand = (id: string) => readCommand(requireHandle('dataSource'), id);

function readCommand(tx: Transaction, id: string): SavedCommand {
  const command = findRow(tx, Command, id);
  if (!command) throw new Refusal(say('COMMAND_GONE'));
  return command;
}

/**
 * The name is checked first, so if both are empty the message is about the name. Text made of
 * spaces passes.
 */
function requireText({ name, value }: CommandFields): void {
  if (!name) throw new Refusal(say('NAME_MISSING'));
  if (!value) throw new Refusal(say('COMMAND_MISSING'));
}
